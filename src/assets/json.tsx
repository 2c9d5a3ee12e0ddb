import { files, paths } from "desktop-shell/page";
import type { PlainRecord } from "korvale";
import { normalizeAtlasJson } from "korvale-editor-tools";
import { Braces } from "lucide-react";
import { type SyntheticEvent, useEffect, useState } from "react";
import { openInCodeEditor } from "../editor/code-editor.ts";
import { computeSpritePreviewImagesFromAtlasJson, type PreviewedFrame } from "../tools/sprite/previews.ts";
import { PopoverButton } from "../ui/popover-button.tsx";
import { SpinnerUIComponent } from "../ui/spinner.tsx";
import { useLoaded } from "../ui/use-loaded.ts";
import type { AssetKind, AssetProps } from "./kind.ts";

export const json: AssetKind = { Thumbnail: JsonThumbnail, open: openInCodeEditor };

interface Spritesheet {
	meta: { image: string };
	frames: PreviewedFrame[];
}

/** Null for files that are not an atlas. */
async function readSpritesheet(path: string): Promise<Spritesheet | null> {
	const content = await files.readJson<PlainRecord | null>(path);
	const isSpritesheet = content?.frames && typeof content.meta?.image === "string";
	return isSpritesheet ? (normalizeAtlasJson(content) as Spritesheet) : null; // tested just now
}

/** React passes events of the popover on to the cell, though it lies elsewhere on the page: the cell must not act on them. */
const keep = (event: SyntheticEvent) => event.stopPropagation();
const keepMenu = (event: SyntheticEvent) => {
	keep(event);
	event.preventDefault(); // now that the event is stopped, nobody else prevents the browser's own menu
};

/** An atlas opens its frames; any other file is a mere icon. */
function JsonThumbnail({ path }: AssetProps) {
	const sheet = useLoaded(path, readSpritesheet);
	if (sheet === undefined) {
		return <SpinnerUIComponent width={50} wrapperClass="m-auto" />;
	}
	if (sheet === null) {
		return <Braces size={64} strokeWidth={1.25} className="m-auto text-foreground/75" />;
	}
	return (
		<PopoverButton
			aria-label={`Spritesheet ${paths.basename(path)}`}
			className="m-auto grid size-16 place-content-center rounded-lg ring-2 ring-yellow-500 ring-inset hover:bg-accent"
			layer={{ className: "w-auto", onClick: keep, onDoubleClick: keep, onDragStart: keep, onContextMenu: keepMenu }}
			content={() => <Frames sheet={sheet} folder={paths.dirname(path)} />}
			onDoubleClick={keep}
		>
			<Braces size={48} strokeWidth={1.25} />
		</PopoverButton>
	);
}

function Frames({ sheet, folder }: { sheet: Spritesheet; folder: string }) {
	const [frames, setFrames] = useState<PreviewedFrame[]>([]);
	useEffect(() => {
		const show = () => setFrames([...sheet.frames]);
		// Without the image the names still say what there is.
		computeSpritePreviewImagesFromAtlasJson(sheet, paths.join(folder, sheet.meta.image)).then(show, show);
	}, [sheet, folder]);
	return (
		<div className="flex flex-col gap-2">
			<div className="text-lg font-semibold">Spritesheet</div>
			<div className="text-muted-foreground">{sheet.meta.image}</div>
			<div className="grid max-h-96 grid-cols-10 gap-1 overflow-auto">
				{frames.map(({ filename, _preview }, index) => (
					// biome-ignore lint/suspicious/noArrayIndexKey: an atlas may name two frames alike, and stays as it is
					<div key={index} title={filename} className="grid size-12 place-content-center rounded-md bg-muted">
						{_preview && <img src={_preview} alt={filename} className="size-12 object-contain" />}
					</div>
				))}
			</div>
		</div>
	);
}
