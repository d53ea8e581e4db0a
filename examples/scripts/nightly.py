"""Builds the cubes of models and saves these. Tells what failed, and ends with 1 then. In a crontab:

    30 2 * * *  dbus-run-session sh -c 'python3 nightly.py /srv/shop.mdl 2>&1' 2>/dev/null

(The bus tells on standard error what it starts, which nobody wants to read each morning.)
"""
import sys

from loom import LoomError, Status, application


def build(path):
    model = application.OpenModel(path)
    open_cubes = [cube["ResultFileName"] for cube in model["Cubes"] if cube["IsMDCInUse"]]
    if open_cubes:
        raise RuntimeError("Somebody has these open: " + ", ".join(open_cubes))
    model.CreateMDCFiles()
    # At once: a cube that is updated incrementally only goes on with the model that built it last.
    model.Save()
    for cube in model["Cubes"]:
        if cube["Status"] in (Status.Invalid, Status.Failed, Status.Missing):   # New: it is switched off
            raise RuntimeError(f"{cube['Name']}: {Status(cube['Status']).name}")


failed = False
for file in sys.argv[1:]:
    try:
        build(file)
    except (LoomError, RuntimeError) as error:
        print(f"{file}: {error}", file=sys.stderr)
        failed = True
sys.exit(failed)
