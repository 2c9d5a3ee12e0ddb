/*
 * Shows the texture held by a property and lets the user replace, clear and adjust it. A dropped
 * or chosen file goes through the same reader, is prepared for its slot, written to the object and
 * then recorded as an undo step. Settings are written directly to the texture, which stays the
 * same object, so the field has to ask for a redraw itself. Thumbnail and loading state arrive
 * later and cause redraws of their own.
 */
import type { BaseTexture, Scene } from "korvale";
import { X } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { isScene } from "../../../tools/guards/scene.ts";
import { isColorGradingTexture, isCubeTexture, isHDRCubeTexture, isTexture } from "../../../tools/guards/texture.ts";
import { onTextureAddedObservable } from "../../../tools/observables.ts";
import { isTextureUsed } from "../../../tools/texture/in-use.ts";
import { layInSlot, matchGlow } from "../../../tools/texture/placement.ts";
import { Button } from "../../../ui/button.tsx";
import { PopoverButton } from "../../../ui/popover-button.tsx";
import { toast } from "../../../ui/toaster.tsx";
import { useRedraw } from "../../../ui/use-redraw.ts";
import { assetsDragType, useDropZone } from "../../dragged.ts";
import { ChooseFileButton } from "../choose-file.tsx";
import { EditorInspectorNumberField } from "../number.tsx";
import { IsSearched, useIsFound } from "../search.ts";
import { EditorInspectorSwitchField } from "../switch.tsx";
import { type EditedValue, readValue, recordEdit, writeValue } from "../value.ts";
import { type AcceptedTextures, readDroppedTexture } from "./drop.ts";
import { reloadTexture } from "./reload.ts";
import { TextureSettings } from "./settings.tsx";
import { SizeField } from "./size.tsx";
import { FailedTexture, MissingFile, TextureThumbnail } from "./texture-thumbnail.tsx";
import { useThumbnail } from "./thumbnails.ts";

export interface EditorInspectorTextureFieldProps extends EditedValue, AcceptedTextures {
	/** Above the settings. */
	label?: string;
	/** The scene in which dropped textures are created; by default that of the object. */
	scene?: Scene;
	/**
	 * Level is offered for every kind of texture, size and inversion only for those that pass
	 * isTexture. The rotation of cube textures can't be hidden.
	 */
	hideLevel?: boolean;
	hideSize?: boolean;
	hideInvert?: boolean;
	/** A click on the thumbnail doesn't open the settings. */
	noPopover?: boolean;
	/** After every change of the texture and of its settings, undo and redo included. */
	onChange?: (texture: BaseTexture | null) => void;
	/** Shown below the slot while there is a texture. */
	children?: ReactNode;
}

const isKnownTexture = (value: unknown): value is BaseTexture =>
	[isTexture, isCubeTexture, isHDRCubeTexture, isColorGradingTexture].some((isKind) => isKind(value));

/** A texture in a property of an engine object. Files are dropped on it. */
export function EditorInspectorTextureField(props: EditorInspectorTextureFieldProps) {
	const { label, scene, hideLevel, hideSize, hideInvert, noPopover, onChange, children, ...rest } = props;
	// What remains in `edited` is the description of the value that readValue, writeValue and
	// recordEdit expect, including `follow` and `settle`.
	const { acceptCubeTexture, accept3dlTexture, ...edited } = rest;
	const { noUndoRedo, settle } = edited;
	const redraw = useRedraw();
	const isFound = useIsFound(label);
	const value = readValue(edited);
	// A texture without a url is treated as an empty slot here, although `value` still holds it
	// and the children are still shown.
	const texture = isKnownTexture(value) && value.url ? value : null;
	const [thumbnail, lookAgain] = useThumbnail(texture);
	useLoadedTexture(texture, redraw);

	// Also the way back for undo and redo, so onChange and the redraw happen then, too.
	const write = (next: unknown) => {
		writeValue(edited, next);
		onChange?.(next as BaseTexture | null); // the field only writes textures and null
		redraw();
	};
	const assign = (next: BaseTexture | null) => {
		// Has to be read before the write below, or undo would restore the new texture.
		const former = readValue(edited);
		const glow = matchGlow(edited.object, edited.property, next);
		const writeWithGlow = (texture: unknown) => {
			glow(texture);
			write(texture);
		};
		writeWithGlow(next);
		// The release function disposes of a texture that the step can't bring back any more: the
		// old one when the step becomes final, the new one when the step is lost. A texture that
		// is still in use elsewhere is spared, and null is ignored.
		recordEdit(edited, former, next as unknown, writeWithGlow, (gone) => isKnownTexture(gone) && !isTextureUsed(gone) && gone.dispose());
	};
	const take = useTextureReader(
		() => scene ?? findScene(edited.object),
		{ acceptCubeTexture, accept3dlTexture, isOpacity: edited.property === "opacityTexture" },
		(texture) => {
			// Done before the texture is assigned, so the first write already shows it as laid out
			// for this slot.
			layInSlot(texture, edited.object, edited.property);
			assign(texture);
			if (isScene(edited.object) && acceptCubeTexture && !texture.isCube) {
				toast.info("A flat picture gives no light. For surroundings, take an .hdr, .exr or .env file.");
			}
		},
	);
	const zone = useDropZone(assetsDragType, take);

	// Depends on `value`, not on `texture`. The children are returned even if the search doesn't
	// match this field, because they may contain fields that do.
	const below = value ? children : null;
	// This return has to stay below all hooks, since React needs the same hooks in each render.
	if (!isFound) {
		return below;
	}
	const name = label ?? edited.property;
	const tell = () => onChange?.(texture);
	// The file may have changed on disk, so the thumbnail is checked again as well as the texture.
	// Without a texture nothing happens.
	const reload = () =>
		texture &&
		reloadTexture(texture, () => {
			lookAgain();
			redraw();
		});
	const image = <TextureThumbnail texture={texture} thumbnail={thumbnail} />;
	const thumbnailClasses = `grid shrink-0 place-content-center overflow-hidden ${texture ? "field size-19" : "size-5"}`;
	return (
		<IsSearched value={false}>
			<fieldset
				aria-label={name}
				title={texture ? undefined : "Drop a file here"}
				className={`flex w-full min-w-0 gap-2 rounded-md p-1 text-sm ${texture ? "" : "items-center"} ${zone.isOver ? "bg-selection outline-1 outline-ring" : "bg-muted/50"}`}
				{...zone.handlers}
			>
				{texture && !noPopover ? (
					<PopoverButton
						aria-label={`${name} settings`}
						className={thumbnailClasses}
						layer={{ side: "left", className: "w-80 p-2" }}
						content={() => (
							<TextureSettings
								texture={texture}
								isReflection={edited.property === "reflectionTexture"}
								noUndoRedo={noUndoRedo}
								settle={settle}
								onChange={() => {
									// The settings have changed the texture in place, which React
									// can't notice, hence the explicit redraw after the owner was
									// told.
									tell();
									redraw();
								}}
							/>
						)}
					>
						{image}
					</PopoverButton>
				) : (
					<div className={thumbnailClasses}>{image}</div>
				)}
				<div className="flex min-w-0 flex-1 flex-col gap-1">
					{label && <b className={`truncate ${texture ? "" : "text-muted-foreground"}`}>{label}</b>}
					{texture && thumbnail?.isMissing && <MissingFile path={texture.url!} />}
					{texture?.loadingError && <FailedTexture path={texture.url!} onReload={reload} />}
					{texture && !texture.loadingError && (
						<QuickSettings {...{ texture, noUndoRedo, settle, hideLevel, hideSize, hideInvert }} onChange={tell} onInvert={reload} />
					)}
				</div>
				<ChooseFileButton name={name} onChoose={take} />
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

const findScene = (object: object): Scene | undefined => (isScene(object) ? object : (object as { getScene?(): Scene }).getScene?.()); // objects with textures have one

/** Loads files, of which the last one counts. */
function useTextureReader(getScene: () => Scene | undefined, accepted: AcceptedTextures, assign: (texture: BaseTexture) => void) {
	const lastDrop = useRef("");
	return async (path: string) => {
		// Without a scene nothing is read, and the file is ignored.
		const scene = getScene();
		// Set before the wait, so that each load can compare afterwards. If A is dropped and then
		// B, A finds B here and is disposed of, whether it finishes before or after B, and even if
		// B can't be read.
		lastDrop.current = path;
		const dropped = scene && (await readDroppedTexture(path, scene, accepted));
		if (dropped && lastDrop.current !== path) {
			// A smaller file was dropped later, but has loaded earlier.
			dropped.dispose();
		} else if (dropped) {
			// The texture is in its slot before observers hear of it. Cube textures aren't
			// announced.
			assign(dropped);
			if (!dropped.isCube) {
				onTextureAddedObservable.notify(dropped);
			}
		}
	};
}

type QuickSettingsProps = Pick<EditorInspectorTextureFieldProps, "noUndoRedo" | "settle" | "hideLevel" | "hideSize" | "hideInvert"> & {
	texture: BaseTexture;
	onChange(): void;
	/** The image has to be read again. */
	onInvert(): void;
};

/** The setting that is changed most often. */
function QuickSettings({ texture, noUndoRedo, settle, hideLevel, hideSize, hideInvert, onChange, onInvert }: QuickSettingsProps) {
	// `follow` reports each write, also during a drag, while `settle` waits for the end of the
	// edit.
	const live = { object: texture, noUndoRedo, settle, follow: onChange };
	// Replaces `follow` for the inversion, as it stands after the spread: the changed flag needs
	// the image to be read again, which is started before the owner is told.
	const invert = () => {
		onInvert();
		onChange();
	};
	// For Size and Rotation Y, which get no `follow`: the owner hears of them once per finished
	// edit, and after its undo and redo, not at each step of a drag.
	const settleAndTell = () => {
		onChange();
		settle?.();
	};
	return (
		<>
			{!hideLevel && <EditorInspectorNumberField label="Level" property="level" {...live} />}
			{isTexture(texture) && !hideSize && <SizeField texture={texture} noUndoRedo={noUndoRedo} onChange={settleAndTell} />}
			{isTexture(texture) && !hideInvert && <EditorInspectorSwitchField label="Invert Y" property="_invertY" {...live} follow={invert} />}
			{texture.isCube && (
				<EditorInspectorNumberField
					label="Rotation Y"
					property="rotationY"
					object={texture}
					noUndoRedo={noUndoRedo}
					settle={settleAndTell}
				/>
			)}
		</>
	);
}

/** Shows whether the texture has loaded. */
function useLoadedTexture(texture: BaseTexture | null, redraw: () => void) {
	const internalTexture = texture?.internalTexture;
	useEffect(() => {
		// Nothing to wait for: there is no internal texture, or it has already loaded or failed.
		if (!internalTexture || internalTexture.isReady || internalTexture.error !== null) {
			return;
		}
		const observer = internalTexture.onLoadedObservable.addOnce(redraw);
		// Without this, a texture that has left the slot could still redraw the field when it
		// finishes loading.
		return () => void internalTexture.onLoadedObservable.remove(observer);
	}, [internalTexture, redraw]);
}
