import { paths } from "desktop-shell/page";
import type { BaseTexture, Scene } from "korvale";
import { CircleHelp, FileImage, Palette, X } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { isScene } from "../../../tools/guards/scene.ts";
import { isColorGradingTexture, isCubeTexture, isHDRCubeTexture, isTexture } from "../../../tools/guards/texture.ts";
import { onTextureAddedObservable } from "../../../tools/observables.ts";
import { isTextureUsed } from "../../../tools/texture/in-use.ts";
import { Button } from "../../../ui/button.tsx";
import { PopoverButton } from "../../../ui/popover-button.tsx";
import { SpinnerUIComponent } from "../../../ui/spinner.tsx";
import { toast } from "../../../ui/toaster.tsx";
import { useRedraw } from "../../../ui/use-redraw.ts";
import { assetsDragType, useDropZone } from "../../dragged.ts";
import { EditorInspectorNumberField } from "../number.tsx";
import { IsSearched, useIsFound } from "../search.ts";
import { EditorInspectorSwitchField } from "../switch.tsx";
import { type EditedValue, readValue, recordEdit, writeValue } from "../value.ts";
import { type AcceptedTextures, readDroppedTexture } from "./drop.ts";
import { reloadTexture } from "./reload.ts";
import { TextureSettings } from "./settings.tsx";
import { SizeField } from "./size.tsx";
import { type Thumbnail, useThumbnail } from "./thumbnails.ts";

export interface EditorInspectorTextureFieldProps extends EditedValue, AcceptedTextures {
	/** Above the settings. */
	label?: string;
	/** Where dropped textures are made; without it, in the scene of the object. */
	scene?: Scene;
	hideLevel?: boolean;
	hideSize?: boolean;
	hideInvert?: boolean;
	/** A click on the thumbnail opens no settings. */
	noPopover?: boolean;
	/** After every change of the texture and of its settings, undo and redo included. */
	onChange?: (texture: BaseTexture | null) => void;
	/** Under the slot, while there is a texture. */
	children?: ReactNode;
}

const isKnownTexture = (value: unknown): value is BaseTexture =>
	[isTexture, isCubeTexture, isHDRCubeTexture, isColorGradingTexture].some((isKind) => isKind(value));

/** A texture in a property of an engine object. Files are dropped on it. */
export function EditorInspectorTextureField(props: EditorInspectorTextureFieldProps) {
	const { label, scene, hideLevel, hideSize, hideInvert, noPopover, onChange, children, ...rest } = props;
	const { acceptCubeTexture, accept3dlTexture, ...edited } = rest;
	const { object, noUndoRedo, settle } = edited;
	const redraw = useRedraw();
	const isFound = useIsFound(label);
	const value = readValue(edited);
	const texture = isKnownTexture(value) && value.url ? value : null;
	const [thumbnail, lookAgain] = useThumbnail(texture);
	useLoadedPicture(texture, redraw);

	const write = (next: unknown) => {
		writeValue(edited, next);
		onChange?.(next as BaseTexture | null); // only textures and nothing are ever written
		redraw();
	};
	const assign = (next: BaseTexture | null) => {
		const former = readValue(edited);
		write(next);
		recordEdit(edited, former, next as unknown, write, () => next && !isTextureUsed(next) && next.dispose());
	};
	const lastDrop = useRef("");
	const zone = useDropZone(assetsDragType, async (path) => {
		const home = scene ?? (isScene(object) ? object : (object as { getScene?(): Scene }).getScene?.());
		lastDrop.current = path;
		const dropped = home && (await readDroppedTexture(path, home, { acceptCubeTexture, accept3dlTexture }));
		if (dropped && lastDrop.current !== path) {
			// A smaller file came after it, and was read first.
			dropped.dispose();
		} else if (dropped) {
			assign(dropped);
			if (!dropped.isCube) {
				onTextureAddedObservable.notify(dropped);
			}
		}
	});
	const reload = () =>
		texture &&
		reloadTexture(texture, () => {
			lookAgain();
			redraw();
		});

	const tell = () => onChange?.(texture);
	const live = { object: texture!, noUndoRedo, follow: tell, settle }; // fields of a texture show only when there is one
	const settleAndTell = () => {
		tell();
		settle?.();
	};
	const finished = { object: texture!, noUndoRedo, settle: settleAndTell };
	const below = value ? children : null;
	if (!isFound) {
		return below;
	}
	const name = label ?? edited.property;
	const hasFailed = texture?.loadingError ?? false;
	const preview = <Preview texture={texture} thumbnail={thumbnail} />;
	const previewLook = `grid shrink-0 place-content-center overflow-hidden rounded-md border border-input bg-field ${texture ? "size-24" : "size-10"}`;
	return (
		<IsSearched value={false}>
			<fieldset
				aria-label={name}
				className={`flex w-full min-w-0 gap-2 rounded-md p-1 ${zone.isOver ? "bg-selection outline-1 outline-ring" : "bg-muted/50"}`}
				{...zone.handlers}
			>
				{texture && !noPopover ? (
					<PopoverButton
						aria-label={`${name} settings`}
						className={previewLook}
						layer={{ side: "left", className: "w-80 p-2" }}
						content={() => (
							<TextureSettings
								texture={texture}
								noUndoRedo={noUndoRedo}
								settle={settle}
								onChange={() => {
									tell();
									redraw();
								}}
							/>
						)}
					>
						{preview}
					</PopoverButton>
				) : (
					<div className={previewLook}>{preview}</div>
				)}
				<div className="flex min-w-0 flex-1 flex-col gap-1">
					{label && <b className="truncate px-1">{label}</b>}
					{texture && thumbnail?.isMissing && <MissingFile address={texture.url!} />}
					{texture && !hasFailed && (
						<>
							{!hideLevel && <EditorInspectorNumberField label="Level" property="level" {...live} />}
							{isTexture(texture) && !hideSize && <SizeField texture={texture} noUndoRedo={noUndoRedo} onChange={tell} />}
							{isTexture(texture) && !hideInvert && (
								<EditorInspectorSwitchField
									label="Invert Y"
									property="_invertY"
									{...live}
									follow={() => {
										reload();
										tell();
									}}
								/>
							)}
							{texture.isCube && <EditorInspectorNumberField label="Rotation Y" property="rotationY" {...finished} />}
						</>
					)}
					{texture && hasFailed && (
						<div className="px-1 text-sm text-destructive">
							Failed to load texture
							<br />
							Please ensure the file exists at the specified path: <b className="break-all">{texture.url!.slice(0, 200)}</b>
							<Button variant="secondary" size="sm" className="mt-1 w-full" onClick={reload}>
								Reload
							</Button>
						</div>
					)}
				</div>
				{texture && (
					<Button variant="ghost" size="icon" className="h-auto w-6 self-stretch" aria-label={`Clear ${name}`} onClick={() => assign(null)}>
						<X className="size-4" />
					</Button>
				)}
			</fieldset>
			{below}
		</IsSearched>
	);
}

/** Shows whether a picture came or failed. */
function useLoadedPicture(texture: BaseTexture | null, redraw: () => void) {
	const picture = texture?.internalTexture;
	useEffect(() => {
		if (!picture || picture.isReady || picture.error !== null) {
			return;
		}
		const observer = picture.onLoadedObservable.addOnce(redraw);
		return () => void picture.onLoadedObservable.remove(observer);
	}, [picture, redraw]);
}

function Preview({ texture, thumbnail }: { texture: BaseTexture | null; thumbnail: Thumbnail | null }) {
	if (!texture) {
		return <CircleHelp className="size-5 text-muted-foreground" />;
	}
	if (isColorGradingTexture(texture)) {
		return <Palette className="size-10" />;
	}
	const kind = isCubeTexture(texture) ? ".env" : isHDRCubeTexture(texture) ? "HDR" : /\.exr$/i.test(texture.url!) ? "EXR" : null;
	if (kind) {
		return (
			<span className="flex flex-col items-center gap-1 text-sm">
				<FileImage className="size-10" />
				{kind}
			</span>
		);
	}
	if (thumbnail?.address) {
		return <img src={thumbnail.address} alt="" className="size-24 object-contain" />;
	}
	return thumbnail ? (
		<span className="grid size-24 place-content-center bg-destructive/30">
			<X className="size-10 text-destructive" />
		</span>
	) : (
		<SpinnerUIComponent width={24} />
	);
}

function MissingFile({ address }: { address: string }) {
	return (
		<button
			type="button"
			className="truncate px-1 text-left text-sm text-destructive hover:underline"
			title={address.slice(0, 200)}
			onClick={async () => {
				await navigator.clipboard.writeText(paths.basename(address));
				toast("Texture name copied to clipboard", { duration: 3000 });
			}}
		>
			...{address.slice(-30)}
		</button>
	);
}
