import { type PlainRecord, RegisterClass } from "korvale";
import { Control } from "korvale-gui";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import { editTable } from "../../layout/inspector/rows.page.tsx";
import { Design } from "./design.ts";
import { getControlRows } from "./inspector.tsx";
import { newControls } from "./new-controls.ts";

/** A control that a plug-in has registered gets rows, too. */
class Gauge extends Control {
	static override fields: typeof Control.fields = { level: "share", needle: "color", unit: ["bar", "psi"] };
	level = 0.5;
	needle = "red";
	unit = "bar";
	override getClassName() {
		return "Gauge";
	}
}

/** What went wrong, by control: edits of all its fields, and what a file then says of it. */
export async function editEveryControl(): Promise<Record<string, string[]>> {
	projectConfiguration.path = "/project/project.kvleditor";
	RegisterClass("KORVALE.GUI.Gauge", Gauge);
	const design = new Design();
	const faults: Record<string, string[]> = {};
	for (const record of [...newControls.map(({ record }) => record), { className: "Gauge" }] as PlainRecord[]) {
		const control = design.root.add(Control.Parse(record));
		const found = await editTable(getControlRows(design, control) as never, [control], null as never); // these rows ask for no editor
		const written = control.serialize();
		const read = Control.Parse(JSON.parse(JSON.stringify(written))).serialize();
		for (const name of Object.keys(control.getFields())) {
			if (read[name] !== written[name]) {
				found.push(`${name}: ${JSON.stringify(written[name])} comes back as ${JSON.stringify(read[name])}`);
			}
		}
		if (found.length > 0) {
			faults[control.getClassName()] = found;
		}
	}
	return faults;
}
