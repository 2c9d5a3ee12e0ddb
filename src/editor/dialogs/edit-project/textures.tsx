/*
 * Edits the texture compression settings of the project and writes each change straight into the
 * editor's state. The table of programs drives the view: its keys fill the software choice, and
 * the selected entry supplies the description, the download page and the switches. The path of the
 * PVRTexTool executable is the exception, as it goes to local storage and not to the state. Toggle
 * and Choice hold no value of their own; they show what they are given and report changes upwards.
 */
import { system } from "desktop-shell/page";
import { ExternalLink } from "lucide-react";
import { useId, useState } from "react";
import { openSingleFileDialog } from "../../../tools/dialog.ts";
import { getCompressedTexturesCliPath, setCompressedTexturesCliPath } from "../../../tools/local-storage.ts";
import { Button } from "../../../ui/button.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../../ui/select.tsx";
import { Separator } from "../../../ui/separator.tsx";
import { Switch } from "../../../ui/switch.tsx";
import type { Editor } from "../../main.tsx";
import type { EditorState } from "../../state.ts";

type Software = EditorState["compressedTextureSoftware"];

/**
 * These must be boolean fields of the editor's state, because the switches read and write the
 * state by these keys.
 */
type SwitchKey = "compressedTexturesEnabledInPreview" | "compressedEtc2Enabled" | "compressedPvrtcEnabled";

/**
 * Both texts are fragments without a final period: each program replaces %s with its name and
 * completes the sentences.
 */
const about =
	"Compressed textures are used to reduce the size in video memory without sacrificing quality. This requires the %s CLI to be installed";
const aboutTime = "Compressing textures is done automatically when exporting the project but can require time to compute depending on";

interface Program {
	description: string;
	download: string;
	/** What it offers once compression is on. */
	switches: [key: SwitchKey, label: string][];
}

/**
 * The Record type makes the compiler demand an entry for each software the state allows. The keys
 * are also the values and the texts of the software choice, in this order.
 */
const programs: Record<Software, Program> = {
	PVRTexTool: {
		description: `Compress textures using PVRTexTool CLI. ${about.replace("%s", "PVRTexTool")} and the path to the executable to be set. ${aboutTime} the number of textures and their size.`,
		download: "https://developer.imaginationtech.com/solutions/pvrtextool/",
		switches: [
			["compressedTexturesEnabledInPreview", "Enabled in preview"],
			["compressedEtc2Enabled", "ETC2 Enabled"],
			["compressedPvrtcEnabled", "PVRTC Enabled"],
		],
	},
	"Khronos KTX-Software": {
		description: `Compress textures using Khronos KTX-Software CLI. ${about.replace("%s", "KTX-Software")} on your computer. ${aboutTime} the number of textures and their size.`,
		download: "https://github.com/KhronosGroup/KTX-Software/releases",
		switches: [["compressedTexturesEnabledInPreview", "Enabled in preview"]],
	},
};

/**
 * The keys are what the state stores; the texts are only shown.
 */
const qualities = { "very-fast": "Very fast", fast: "Fast", normal: "Normal", high: "High" };

/** Which program compresses the project's textures, and when. */
export function EditorEditProjectTextureComponent({ editor }: { editor: Editor }) {
	const { compressedTextureSoftware: software, compressedTexturesEnabled: isEnabled, compressedTextureQuality: quality } = editor.state;
	// A software name that the table doesn't have gives undefined, and then just the choice is
	// shown. hasOwn also keeps inherited names such as "toString" from passing as a program.
	const program = Object.hasOwn(programs, software) ? programs[software] : undefined;
	return (
		<div className="flex flex-col gap-3">
			<Separator />
			<Choice
				label="Compressed textures"
				value={software}
				options={Object.fromEntries(Object.keys(programs).map((name) => [name, name]))}
				onChange={(value) => editor.setState({ compressedTextureSoftware: value as Software })}
			/>
			{program && (
				<div className="flex flex-col gap-3 rounded-lg border p-3">
					<div className="flex items-start gap-4">
						<p className="text-muted-foreground">{program.description}</p>
						<Button variant="secondary" onClick={() => system.openUrl(program.download)}>
							Download <ExternalLink />
						</Button>
					</div>
					{software === "PVRTexTool" && <ProgramPath />}
					<Toggle label="Enabled" isOn={isEnabled} onChange={(isOn) => editor.setState({ compressedTexturesEnabled: isOn })} />
					{isEnabled && (
						<>
							{program.switches.map(([key, label]) => (
								<Toggle
									key={key}
									label={label}
									isOn={editor.state[key]}
									onChange={(isOn) => editor.setState({ [key]: isOn } as Pick<EditorState, SwitchKey>)}
								/>
							))}
							<Choice
								label="Quality"
								value={quality}
								options={qualities}
								onChange={(value) => editor.setState({ compressedTextureQuality: value })}
							/>
						</>
					)}
				</div>
			)}
		</div>
	);
}

/** Stored for this computer, whichever project is open. */
function ProgramPath() {
	const id = useId();
	// The function is passed and not called, so React reads the storage for the first render only.
	const [path, setPath] = useState(getCompressedTexturesCliPath);
	// A canceled dialog leaves the stored path as it was.
	const browse = () => {
		const chosen = openSingleFileDialog({ title: "Select PVRTexTool CLI executable" });
		if (chosen) {
			setCompressedTexturesCliPath(chosen);
		}
		// The path is read back from the storage, so the button shows what was really stored and
		// not merely what was chosen.
		setPath(getCompressedTexturesCliPath());
	};
	return (
		<div className="flex flex-col gap-1.5">
			<span id={id}>PVRTexTool CLI path</span>
			<Button variant="secondary" aria-labelledby={id} className="w-full" onClick={browse}>
				<span className="truncate">{path ?? "None"}</span>
			</Button>
		</div>
	);
}

/**
 * The label is a plain span, so the id ties it to the switch for screen readers. useId keeps the
 * ids distinct when several toggles are on the page.
 */
function Toggle({ label, isOn, onChange }: { label: string; isOn: boolean; onChange: (isOn: boolean) => void }) {
	const id = useId();
	return (
		<div className="flex items-center justify-between gap-4">
			<span id={id}>{label}</span>
			<Switch aria-labelledby={id} checked={isOn} onCheckedChange={onChange} />
		</div>
	);
}

interface ChoiceProps {
	label: string;
	value: string;
	/** Value → text. */
	options: Record<string, string>;
	/**
	 * Receives the key of the option, not its text. It is typed as a plain string, so a caller
	 * that needs a narrower type has to cast.
	 */
	onChange: (value: string) => void;
}

/**
 * The entries appear in the key order of the options object.
 */
function Choice({ label, value, options, onChange }: ChoiceProps) {
	const id = useId();
	return (
		<div className="flex flex-col gap-1.5">
			<span id={id}>{label}</span>
			<Select value={value} onValueChange={onChange}>
				<SelectTrigger aria-labelledby={id}>
					<SelectValue />
				</SelectTrigger>
				<SelectContent>
					{Object.entries(options).map(([key, text]) => (
						<SelectItem key={key} value={key}>
							{text}
						</SelectItem>
					))}
				</SelectContent>
			</Select>
		</div>
	);
}
