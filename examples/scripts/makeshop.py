"""Makes the model of ../shop from nothing, builds its cube, and saves both in a folder.

    dbus-run-session python3 makeshop.py FOLDER
"""
import os
import sys

from loom import DataClass, Period, Role, StorageType, application, new

files = os.path.abspath(os.path.join(os.path.dirname(__file__), "../shop"))
folder = os.path.abspath(sys.argv[1])

model = application.NewModel()
model["Name"] = "Shop"
model.Update()

# A source has its columns as soon as it knows its file.
sources = {name: new(model["DataSources"], name, LocalPath=f"{files}/{name.lower()}.csv")
           for name in ("Products", "Sales")}


def column(source, name):
    return sources[source]["Columns"].Item(name)


date = column("Sales", "Date")
date["DataClass"] = DataClass.Date
date.Update()

# Columns of the same name are the same thing in all sources, so one of them is named.
for name, levels in {"Products": [("Products", "Line"), ("Products", "Product")],
                     "Stores": [("Sales", "Country"), ("Sales", "Store")]}.items():
    path = new(model["Dimensions"], name)["DrillDowns"].Item(1)
    for source, level in levels:
        new(path["Levels"], level, column(source, level), Unique=level in ("Product", "Store"))
product = model["Dimensions"].Item("Products")["DimensionLevels"].Item("Product")
product.AssociateWith(column("Products", "Description"), Role.Description)
product.Update()

calendar = model["DateWizard"]
calendar["DimensionName"] = "Dates"
calendar["EarliestDate"], calendar["LatestDate"] = 20230101, 20241231
calendar.SetEnableTimePeriod(Period.Quarter, True)
calendar.SetEnableTimePeriod(Period.Month, True)
calendar.DimensionAssociateWith(date, Role.Source)
calendar.CreateDateDimension()

new(model["Measures"], "Revenue", column("Sales", "Revenue"), StorageType=StorageType.Float64, Precision=2)
new(model["Measures"], "Quantity", column("Sales", "Quantity"))
new(model["Measures"], "Price")["ExpressionText"] = '"Revenue" / "Quantity"'
new(model["Cubes"], "Shop", MDCFile=f"{folder}/shop.mdc")

for line in model.CheckModel():
    print(line["Name"])
model.CreateMDCFiles()
model.SaveAs(f"{folder}/shop.mdl")
