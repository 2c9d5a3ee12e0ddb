/*
 * Puts textures into the environment of a scene or into a slot of a mesh's material, each time as
 * one undo step. A file first passes the checks of `applyTextureAssetToObject` and is read; the
 * loaded texture then goes to `applyTextureToObject`, which assigns it at once to a scene but asks
 * for the slot on a mesh. A texture that ends up in no slot is disposed when the question closes
 * or when no step can bring it back.
 */
import { paths } from "desktop-shell/page";
import type { BaseTexture, Material, Scene } from "korvale";
import { isAsset } from "../../assets/index.ts";
import { isNodeMaterial, isPBRMaterial, isStandardMaterial } from "../../tools/guards/material.ts";
import { isAbstractMesh } from "../../tools/guards/nodes.ts";
import { isScene } from "../../tools/guards/scene.ts";
import { onTextureAddedObservable } from "../../tools/observables.ts";
import { getAssetPath } from "../../tools/project-configuration.ts";
import { listShown } from "../../tools/scene/contents.ts";
import { isTextureUsed } from "../../tools/texture/in-use.ts";
import { layInSlot } from "../../tools/texture/placement.ts";
import { Button } from "../../ui/button.tsx";
import { showDialog } from "../../ui/show-dialog.tsx";
import { toast } from "../../ui/toaster.tsx";
import type { EditorWindow } from "../editor-window.ts";
import { readDroppedTexture } from "../fields/texture/drop.ts";
import { showDropHint } from "./drop-hint.ts";
import { runEdit } from "./edit.ts";

/**
 * The names are properties of the material and serve as labels of the buttons, in this order. An
 * empty list means that the material can't take a texture here.
 */
function getSlots(material: Material): string[] {
	if (isPBRMaterial(material)) {
		return ["albedoTexture", "bumpTexture", "reflectivityTexture", "ambientTexture", "metallicTexture", "reflectionTexture"];
	}
	return isStandardMaterial(material) ? ["diffuseTexture", "bumpTexture", "specularTexture", "ambientTexture", "reflectionTexture"] : [];
}

function assign<T extends object>(owner: T, property: string, texture: BaseTexture): void {
	const values = owner as Record<string, BaseTexture | null>; // the tables name properties that hold textures
	const former = values[property] ?? null;
	// Must come before the edit writes, while the slot still holds the former texture, whose
	// placement the new one takes over: with `uScale` 3 before, it is 3 afterwards.
	layInSlot(texture, owner, property);
	const write = (value: BaseTexture | null) => () => {
		values[property] = value;
	};
	// Once the step can't be redone, the new texture may go; once it can't be undone, the former
	// one. Both stay if something else uses them.
	const end = { onLost: () => disposeUnused(texture), onFinal: () => former && disposeUnused(former) };
	runEdit({ objects: [owner], kept: { former, texture }, redo: write(texture), undo: write(former), ...end });
}

function disposeUnused(texture: BaseTexture): void {
	if (!isTextureUsed(texture)) {
		texture.dispose();
	}
}

/** Environment maps light the scene. On a mesh the user chooses what the texture is for. */
export function applyTextureToObject(_editor: EditorWindow, object: unknown, texture: BaseTexture): void {
	if (isScene(object)) {
		if (texture.isCube) {
			assign(object, "environmentTexture", texture);
			if (!listShown(object, "materials").some((material) => isPBRMaterial(material) || isNodeMaterial(material))) {
				toast.info("Surroundings only light objects with a PBR material. There are none yet.");
			}
		}
		return;
	}
	const material = isAbstractMesh(object) ? object.material : null;
	if (!material) {
		return;
	}
	const slots = getSlots(material);
	if (slots.length === 0) {
		showDropHint(`"${material.name}" has no place for this texture.`);
		disposeUnused(texture);
		return;
	}
	// Uses `dialog`, which is declared further down. That works because a click can't come before
	// `showDialog` has returned.
	const choose = async (slot: string) => {
		// Such a file may be a flat picture or a sky.
		const isSky = slot === "reflectionTexture" && isAsset(texture.name, "exr");
		const path = isSky ? getAssetPath(texture.name) : null;
		// Assigned before the dialog closes, so that the check after `dialog.wait()` finds the
		// texture in use and keeps it.
		if (!path) {
			assign(material, slot, texture);
		}
		// Before the wait: a second click would do it again, and "Cancel" nothing.
		dialog.close();
		const sky = path && (await readDroppedTexture(path, material.getScene(), { acceptCubeTexture: true }));
		if (sky) {
			assign(material, slot, sky);
		}
	};
	const dialog = showDialog(
		"Apply texture",
		<div className="flex flex-col gap-2">
			<div>
				"{paths.basename(texture.name)}" for {material.name}
			</div>
			{slots.map((slot) => (
				<Button key={slot} variant="outline" onClick={() => void choose(slot)}>
					{slot}
				</Button>
			))}
			<Button variant="ghost" onClick={() => dialog.close()}>
				Cancel
			</Button>
		</div>,
		true,
	);
	// Also covers "Cancel" and a sky that was read anew: in both cases the flat texture is in no
	// slot.
	void dialog.wait().then(() => disposeUnused(texture));
}

/** Gives the texture of a file to a mesh that has a material, or to the scene. */
export async function applyTextureAssetToObject(editor: EditorWindow, object: unknown, path: string): Promise<void> {
	const isEnvironment = isAsset(path, "environment", "panorama", "exr");
	const scene: Scene | null = isScene(object)
		? isEnvironment
			? object
			: null
		: isAbstractMesh(object) && object.material
			? object.getScene()
			: null;
	if (!scene) {
		showDropHint("Drop textures on a mesh that has a material.");
		return;
	}
	// An exr for a mesh is first read as a flat picture, since its slot isn't known yet. `choose`
	// reads it again as a sky if the answer is "reflectionTexture".
	const texture = await readDroppedTexture(path, scene, { acceptCubeTexture: isScene(object) || !isAsset(path, "exr") });
	if (!texture) {
		return;
	}
	applyTextureToObject(editor, object, texture);
	if (!texture.isCube) {
		onTextureAddedObservable.notify(texture);
	}
}
