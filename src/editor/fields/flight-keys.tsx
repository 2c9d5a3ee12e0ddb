import type { FreeCamera } from "korvale";
import { Separator } from "../../ui/separator.tsx";
import { flightKeys, keyListNames } from "../nodes/camera.ts";
import { EditorInspectorKeyField } from "./key.tsx";

interface FlightKeyFieldsProps {
	camera: FreeCamera;
	onChange(): void;
	/** The keys for up and down stand apart. */
	isDivided?: true;
}

/** The keys with which a camera flies: a field for each direction. */
export function FlightKeyFields({ camera, onChange, isDivided }: FlightKeyFieldsProps) {
	return keyListNames.map((list) => [
		isDivided && list === "keysUpward" && <Separator key="divider" className="my-1" />,
		<EditorInspectorKeyField
			key={list}
			label={flightKeys[list].text}
			value={String(camera[list][0] ?? "")}
			isCancelledByEscape
			onChange={(code) => {
				camera[list] = [code];
				onChange();
			}}
		/>,
	]);
}
