/*
 * Shows a checkbox for each generation option and writes the choices directly into the object it
 * was given. The caller keeps that object and passes it on to the run, so no change callback is
 * needed.
 */
import { useId, useState } from "react";
import { Checkbox } from "../../../ui/checkbox.tsx";
import { Label } from "../../../ui/label.tsx";

export interface GenerateOptions {
	optimize: boolean;
	mergeGeometries: boolean;
	mergeDecals: boolean;
	uploadToS3: boolean;
}

/**
 * The order here is the order on the screen. A hint is shown only while its option is on.
 */
const rows: { option: keyof GenerateOptions; label: string; hint?: string }[] = [
	{ option: "optimize", label: "Optimize assets" },
	{
		option: "mergeGeometries",
		label: "Merge geometries",
		hint: "Optimize the loading process by merging all geometries into a unique geometry file. Don't use this option if you need incremental loading.",
	},
	{
		option: "mergeDecals",
		label: "Merge decals",
		hint: "Merge all decals that share the same material into a unique geometry to decrease draw calls count.",
	},
	{
		option: "uploadToS3",
		label: "Upload to S3",
		hint: "Make sure to have a .env file configured at root of your project with the necessary AWS / S3-compatible credentials: SPACE_REGION, SPACE_KEY, SPACE_SECRET, SPACE_END_POINT and SPACE_ROOT_KEY. If the storage keeps new files private, add SPACE_ACL=public-read.",
	},
];

/** Writes each choice into the options at once. */
export function EditorGenerateOptionsComponent({ options }: { options: GenerateOptions }) {
	// A copy for rendering, which starts from the earlier choices when the options are shown
	// again.
	const [chosen, setChosen] = useState({ ...options });
	const id = useId();
	// Changes the caller's object first and then sets a new copy. Setting the same object again
	// would not make React render.
	const choose = (option: keyof GenerateOptions, isOn: boolean) => {
		options[option] = isOn;
		setChosen({ ...options });
	};
	return (
		<div className="flex flex-col gap-3">
			{rows.map(({ option, label, hint }) => (
				<div key={option} className="flex flex-col gap-1">
					<div className="flex items-center gap-2">
						<Checkbox id={id + option} checked={chosen[option]} onCheckedChange={(isOn) => choose(option, isOn === true)} />
						<Label htmlFor={id + option}>{label}</Label>
					</div>
					{hint && chosen[option] && <p className="pl-6 text-muted-foreground">{hint}</p>}
				</div>
			))}
		</div>
	);
}
