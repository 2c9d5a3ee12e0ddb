import type { FreeCamera } from "korvale";
import { Separator } from "../../../../ui/separator.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { EditorInspectorKeyField } from "../../../fields/key.tsx";
import { EditorInspectorSectionField } from "../../../fields/section.tsx";

const directions = [
	["Forward", "keysUp"],
	["Backward", "keysDown"],
	["Left", "keysLeft"],
	["Right", "keysRight"],
	["Up", "keysUpward"],
	["Down", "keysDownward"],
] as const;

/** The keys with which the camera flies in the game. */
export function CameraKeys({ object: camera }: { object: FreeCamera }) {
	const redraw = useRedraw();
	return (
		<EditorInspectorSectionField title="Keys">
			{directions.map(([label, list]) => [
				list === "keysUpward" && <Separator key="divider" className="my-1" />,
				<EditorInspectorKeyField
					key={list}
					label={label}
					value={String(camera[list][0] ?? "")}
					onChange={(code) => {
						camera[list] = [code];
						redraw();
					}}
				/>,
			])}
		</EditorInspectorSectionField>
	);
}
