/*
 * Draws the picture in a texture slot, and the messages for a file that is missing or didn't load.
 * Nothing here keeps state: texture, thumbnail and reload action come from the caller. Early
 * returns choose the picture, from the empty slot through kinds with a fixed icon to the real
 * thumbnail.
 */
import { paths } from "desktop-shell/page";
import type { BaseTexture } from "korvale";
import { CircleHelp, FileImage, Palette, X } from "lucide-react";
import { isColorGradingTexture, isCubeTexture, isHDRCubeTexture } from "../../../tools/guards/texture.ts";
import { Button } from "../../../ui/button.tsx";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import { toast } from "../../../ui/toaster.tsx";
import type { Thumbnail } from "./thumbnails.ts";

/** What the slot shows of a texture. */
export function TextureThumbnail({ texture, thumbnail }: { texture: BaseTexture | null; thumbnail: Thumbnail | null }) {
	if (!texture) {
		return <CircleHelp className="size-4 text-muted-foreground" />;
	}
	if (isColorGradingTexture(texture)) {
		return <Palette className="size-10" />;
	}
	// The order counts: an .exr file that also passes isHDRCubeTexture is labelled EXR, because
	// its extension is tested first.
	const kind = isCubeTexture(texture) ? ".env" : /\.exr$/i.test(texture.url!) ? "EXR" : isHDRCubeTexture(texture) ? "HDR" : null;
	if (kind) {
		return (
			<span className="flex flex-col items-center gap-1 text-sm">
				<FileImage className="size-10" />
				{kind}
			</span>
		);
	}
	if (thumbnail?.url) {
		return <img src={thumbnail.url} alt="" draggable={false} className="size-19 object-contain" />;
	}
	// A thumbnail without a url stands for a file that is missing or can't be shown; no thumbnail
	// at all means that it is still being made.
	return thumbnail ? (
		<span className="grid size-19 place-content-center bg-destructive/30">
			<X className="size-10 text-destructive" />
		</span>
	) : (
		<SpinnerUIComponent width={24} />
	);
}

export function MissingFile({ path }: { path: string }) {
	return (
		<button
			type="button"
			className="truncate px-1 text-left text-sm text-danger hover:underline"
			title={path.slice(0, 200)}
			onClick={async () => {
				// The toast waits for this, and doesn't appear if the clipboard refuses the text.
				await navigator.clipboard.writeText(paths.basename(path));
				toast("Texture name copied to clipboard", { duration: 3000 });
			}}
		>
			...{path.slice(-30)}
		</button>
	);
}

/**
 * The path is cut because a url can also be a whole embedded image (data:), which would flood the
 * panel.
 */
export function FailedTexture({ path, onReload }: { path: string; onReload(): void }) {
	return (
		<div className="px-1 text-sm text-danger">
			Failed to load texture
			<br />
			Please ensure the file exists at the specified path: <b className="break-all">{path.slice(0, 200)}</b>
			<Button variant="secondary" size="sm" className="mt-1 w-full" onClick={onReload}>
				Reload
			</Button>
		</div>
	);
}
