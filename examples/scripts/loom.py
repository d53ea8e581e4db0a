"""The builder for scripts. README.md beside this file tells what there is.

    from loom import application
    model = application.OpenModel("/models/shop.mdl")
    model["Measures"].Item("Revenue")["Label"] = "Net revenue"      # methods are functions, properties stand in brackets
    for cube in model["Cubes"]: print(cube["Name"])
"""
import xml.etree.ElementTree
from enum import IntEnum

import dbus

LOOM = "MirvaneLoomwright.Application.mrs6"
LONGEST = 24 * 60 * 60                     # seconds that a call may take: a build is one call
LEFT_OUT = dbus.Array([], signature="s")   # an argument that is left out before another one


class LoomError(Exception):
    """The builder refused. `number` is one of README.md, or 0 when there is no such member or it takes no such value."""

    def __init__(self, error):
        super().__init__(error.get_dbus_message())
        number = error.get_dbus_name().rpartition("Error.E")[2]
        self.number = int(number) if number.isdigit() else 0


class Object(dbus.ObjectPath):
    """An object of the builder. The same one always has the same path, so two can be compared."""
    __dbus_object_path__ = property(str)   # lets it be an argument

    def __getattr__(self, method):
        if method.startswith("__"):
            raise AttributeError(method)
        return lambda *arguments: _call(self, LOOM, method, None, arguments)

    def __getitem__(self, name):
        return _call(self, dbus.PROPERTIES_IFACE, "Get", "ss", (LOOM, name))

    def __setitem__(self, name, value):
        _call(self, dbus.PROPERTIES_IFACE, "Set", "ssv", (LOOM, name, value))

    def __iter__(self):
        """The members of a list."""
        enumerator = self["_NewEnum"]
        while members := enumerator.Next(1000):
            yield from members
        enumerator.Release()

    def members(self):
        """What it has, with types as the bus writes them. Arguments in brackets may be left out."""
        text = _call(self, dbus.INTROSPECTABLE_IFACE, "Introspect", "", ())
        for member in xml.etree.ElementTree.fromstring(text).find(f"interface[@name='{LOOM}']"):
            if member.tag == "property":
                yield f"{member.get('name')}: {member.get('type')}, {member.get('access')}"
            if member.tag == "method":
                taken = [each.get("type") for each in member.findall("arg[@direction='in']")]
                taken += [f"[{each}]" for note in member.findall("annotation") for each in note.get("value")]
                yield f"{member.get('name')}({', '.join(taken)})"


def new(members, name, column=None, kind=None, **settings):
    """Adds an object to a list, with its settings and the column that feeds it; `kind` is one of Type."""
    made = members.Add(kind) if kind else members.Add()
    made["Name"] = name
    for setting, value in settings.items():
        made[setting] = value
    if column:
        made.AssociateWith(column, Role.Source)
    made.Update()
    return made


def _plain(value):
    if isinstance(value, dbus.ObjectPath):
        return None if value == "/" else Object(value)
    if isinstance(value, (list, tuple)):
        return [_plain(each) for each in value]
    for kind, plain in (dbus.Boolean, bool), (int, int), (float, float), (str, str):
        if isinstance(value, kind):
            return plain(value)
    return value


def _call(path, interface, member, signature, arguments):
    try:
        return _plain(_bus.call_blocking(_server, path, interface, member, signature, arguments, timeout=LONGEST))
    except dbus.DBusException as error:
        raise LoomError(error) from None


_bus = dbus.SessionBus()
_server, _root = _bus.call_blocking(LOOM, "/", LOOM, "Create", None, ())
application = Object(_root)


# ---- The codes of settings, by the names that text models have for them

def _codes(name, words, first=1):
    return IntEnum(name, words, start=first)


Type = IntEnum("Type", {                   # what Add makes of some lists, and each object's own Type
    "DateDimension": 3, "FileSource": 8, "DefinitionSource": 9, "DatabaseSource": 10, "CrosstabSource": 11,
    "Category": 13, "SpecialCategory": 14, "Cube": 17, "CubeGroup": 18})
Role = _codes("Role", "Source Label Description ShortName Code OrderBy Rate CountryCode CurrencyDate DrillThrough")

# Data sources and their columns
SourceType = IntEnum("SourceType", {
    "FileWithTitles": 1, "File": 2, "DataSource": 4, "Access": 5, "AccessQuery": 6, "DBase": 7, "Paradox": 8,
    "LotusCrosstab": 9, "ExcelCrosstab": 10, "LotusTable": 11, "ExcelTable": 12, "FoxPro": 14, "Clipper": 15,
    "FixedWidth": 16, "FixedWidthWithoutLineEnds": 17})
GenerateDimvault = _codes("GenerateDimvault", "Default Categories Cubes Nothing")
CharacterType = _codes("CharacterType", "Default OEM Ansi Multibyte")
DataClass = _codes("DataClass", "Default Description Date Quantity Ignore Member")
DateInputFormat = _codes("DateInputFormat", "Predefined YMD DMY MDY YM MY Y Q M W D")
DateDegreeofDetail = _codes("DateDegreeofDetail", "Unspecified Year Quarter Month Week Day")
TimeArrayType = _codes("TimeArrayType", "Off Quarter Month Month13 Quarter6 Month18 Quarter8 Month24")
StorageType = _codes("StorageType", "Default Int16 Int32 Float64 Text")            # also of measures

# Dimensions, levels and categories
Inclusion = _codes("Inclusion", "Default Generate Suppress Retain Filtered")
DateFunction = _codes("DateFunction", "None_ Year LunarYear Quarter LunarQuarter Month LunarMonth LunarMonth445 "
                                      "LunarMonth454 LunarMonth544 Week Day")
Generate = _codes("Generate", "Default All Need None_")                            # GenerateDateCategories of levels
Period = _codes("Period", "Year Quarter Month Week Day", 0)                        # of SetEnableTimePeriod and the like
WeekSpan = _codes("WeekSpan", "First Last Largest Split SplitIfGreater None_")
Aggregate = _codes("Aggregate", "None_ Single ToDate ToDateGrouped Running RunningGrouped")
Allocation = _codes("Allocation", "Default None_ Constant ByMeasure")

# Measures
RegularRollup = _codes("RegularRollup", "Default Sum Minimum Maximum Average Count CountAll Any External CategoryCount")
TimeStateRollup = _codes("TimeStateRollup", "Default Minimum Maximum First Last Current Average Summary")
DuplicateRollup = _codes("DuplicateRollup", "Default Sum Minimum Maximum Average First Last")
RollupTiming = _codes("RollupTiming", "Default Before After")
MissingValue = _codes("MissingValue", "Default Zero NotAvailable")

# Cubes and what they show
Status = _codes("Status", "New OK Warnings Invalid Failed Busy Missing")
CubeCreation = _codes("CubeCreation", "Default On Off")
Optimize = _codes("Optimize", "Default Categories DataPasses DirectCreate AutoPartition PriorMarking")
Consolidate = _codes("Consolidate", "Default No Yes Presorted")
ViewType = _codes("ViewType", "All Omit Custom")
ViewStatus = IntEnum("ViewStatus", {"Plain": 0, "Apex": 1, "Summarized": 3, "Filtered": 5, "Suppressed": 6, "Cloaked": 7})
