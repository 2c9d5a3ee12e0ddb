import type { Material } from "../../materials/index.ts";
import { countChanges } from "../changes.ts";
import type { SceneContext } from "../frame/renderView.ts";
import type { ShaderBudget } from "../shaderBudget.ts";
import { SurfaceReader } from "../surface/surfaceReader.ts";
import { Surfaces } from "../surface/surfaces.ts";
import { MaterialCopy } from "./materialCopy.ts";
import { maxIdleFrames } from "./meshGroups.ts";

/** Render proxies of all materials that the meshes of a scene have. */
export class MaterialCopies {
	readonly reader: SurfaceReader;
	/** Since the last update, meshes of some materials must be assigned to other groups. */
	haveChanged = false;
	/** Some surfaces let through more or less light than before, or have moved their vertices. */
	haveSilhouettesChanged = false;
	/** Materials of which only values have changed in that update, and the number of changes that were noted for them. */
	readonly recolored = new Set<MaterialCopy>();
	recoloredChanges = 0;
	private readonly copies = new Map<Material, MaterialCopy>();
	private readonly surfaces: Surfaces;
	private readonly budget: ShaderBudget;

	constructor({ look, shared }: Pick<SceneContext, "look" | "shared">) {
		this.budget = shared.budget;
		this.surfaces = new Surfaces(shared.budget);
		this.reader = new SurfaceReader(look, shared.textures, shared.environmentMaps);
	}

	/** Reads all present values, and frees unused materials. Returns whether some are waiting for their shaders. */
	update(frame: number): boolean {
		this.haveChanged = this.haveSilhouettesChanged = false;
		this.recolored.clear();
		this.recoloredChanges = 0;
		let isWaiting = false;
		for (const copy of this.copies.values()) {
			if (copy.users > 0) {
				copy.lastUsed = frame;
				this.updateCopy(copy);
				isWaiting ||= copy.isWaiting;
			} else if (frame - copy.lastUsed > maxIdleFrames || copy.material.isDisposed) {
				copy.dispose();
				this.copies.delete(copy.material);
			}
		}
		return isWaiting;
	}

	private updateCopy(copy: MaterialCopy): void {
		const { version } = copy;
		const before = countChanges();
		copy.update();
		const changes = countChanges() - before;
		if (copy.version !== version) {
			this.haveChanged = true;
		} else if (changes > 0) {
			this.recolored.add(copy);
			this.recoloredChanges += changes;
			this.haveSilhouettesChanged = copy.hasNewSilhouette() || this.haveSilhouettesChanged;
		}
	}

	get(material: Material): MaterialCopy {
		let copy = this.copies.get(material);
		if (!copy) {
			copy = new MaterialCopy(material, this.reader, this.surfaces, this.budget);
			this.copies.set(material, copy);
		} else if (copy.users === 0) {
			copy.update();
		}
		return copy;
	}

	bind(): void {
		this.reader.table.bind();
	}

	dispose(): void {
		this.surfaces.dispose();
		this.reader.table.dispose();
		this.copies.clear();
	}
}
