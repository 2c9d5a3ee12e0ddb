import type { PlainRecord } from "korvale";
import type { Control } from "korvale-gui";
import { Columns3, Image, type LucideIcon, Rows3, Square, SquareMousePointer, Type } from "lucide-react";

/**
 * The controls that can be added, with their initial values: visible, and large enough to be grabbed. Rows and columns grow with
 * their content.
 */
export const newControls: { icon: LucideIcon; record: PlainRecord }[] = [
	{ icon: Type, record: { className: "Text", text: "Text", fontSize: 32 } },
	{ icon: Image, record: { className: "Image", width: 256, height: 256 } },
	{
		icon: SquareMousePointer,
		record: {
			className: "Button",
			width: 320,
			height: 72,
			children: [{ className: "Text", name: "Label", text: "Button", fontSize: 28 }],
		},
	},
	{ icon: Square, record: { className: "Container", width: 640, height: 480, background: "#1d1f26", cornerRadius: 12, padding: 24 } },
	{ icon: Columns3, record: { className: "Row", gap: 16, padding: 24 } },
	{ icon: Rows3, record: { className: "Column", gap: 16, padding: 24 } },
];

/** Controls of plug-ins get the icon of a rectangle. */
export const getControlIcon = (control: Control): LucideIcon =>
	newControls.find(({ record }) => record["className"] === control.getClassName())?.icon ?? Square;
