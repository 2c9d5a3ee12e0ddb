import { Color3 } from "../maths/color.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { NextUniqueId } from "../misc/uniqueId.ts";
import type { Scene } from "../scene/index.ts";

const layerScene = Symbol("scene");

/** An outline around meshes, which is also visible when others are in front of them. */
export class SelectionOutlineLayer {
	name: string;
	uniqueId = NextUniqueId();
	/** In pixels of the view. */
	outlineThickness = 4;
	outlineColor = new Color3(1, 0.65, 0);
	isEnabled = true;
	/** Only for editors. Not saved with the scene. */
	doNotSerialize = true;

	[layerScene]: { scene: Scene; meshes: Set<AbstractMesh> };

	constructor(name: string, scene: Scene) {
		this.name = name;
		this[layerScene] = { scene, meshes: new Set() };
		scene.addEffectLayer(this);
	}

	getClassName(): string {
		return "SelectionOutlineLayer";
	}

	getScene(): Scene {
		return this[layerScene].scene;
	}

	get selection(): ReadonlySet<AbstractMesh> {
		return this[layerScene].meshes;
	}

	/** Any kind of mesh, instances included. */
	addSelection(mesh: AbstractMesh): void {
		this[layerScene].meshes.add(mesh);
	}

	removeSelection(mesh: AbstractMesh): void {
		this[layerScene].meshes.delete(mesh);
	}

	clearSelection(): void {
		this[layerScene].meshes.clear();
	}

	dispose(): void {
		this.clearSelection();
		this.getScene().removeEffectLayer(this);
	}
}
