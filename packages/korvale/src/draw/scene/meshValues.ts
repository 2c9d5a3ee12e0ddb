import type { LightMasks } from "../lights/lightMasks.ts";
import { meshRows, ValueTable } from "../parameters.ts";
import { toLight } from "../surface/surfaceReader.ts";
import { asLines, type MeshCopy } from "./meshCopy.ts";

/** Values of meshes for the shader. Most meshes have none of their own and share an entry. */
export class MeshValues {
	readonly table = new ValueTable(meshRows);
	private readonly masks: LightMasks;
	/** Of meshes that differ in nothing but whether shadows fall on them, and which lights. */
	private readonly common = new Map<string, { entry: number; receivesShadows: boolean; hidden: string; most: number }>();

	constructor(masks: LightMasks) {
		this.masks = masks;
	}

	/** Gives the mesh the entry that it needs at present. */
	assign(copy: MeshCopy, needsOwn: boolean, most: number): void {
		if (needsOwn) {
			copy.ownEntry ??= this.table.take();
			copy.meshEntry = copy.ownEntry;
			return;
		}
		this.release(copy);
		const key = `${copy.receiveShadows}|${copy.hiddenLights}|${most}`;
		let shared = this.common.get(key);
		if (!shared) {
			shared = { entry: this.table.take(), receivesShadows: copy.receiveShadows, hidden: copy.hiddenLights, most };
			this.common.set(key, shared);
			this.table.write(shared.entry, "look", 1, copy.receiveShadows ? 1 : 0, 0, 0);
		}
		copy.meshEntry = shared.entry;
	}

	release(copy: MeshCopy): void {
		if (copy.ownEntry !== null) {
			this.table.giveBack(copy.ownEntry);
			copy.ownEntry = null;
		}
	}

	/** The values of a mesh that has an entry of its own. */
	write(copy: MeshCopy, entry: number, most: number): void {
		const { mesh, shown, morphs } = copy;
		const { table } = this;
		table.write(entry, "look", shown.visibility, copy.receiveShadows ? 1 : 0, mesh.overlayAlpha, 0);
		const { r, g, b } = mesh.overlayColor;
		table.write(entry, "overlay", toLight(r), toLight(g), toLight(b), 0);
		const lines = asLines(shown);
		if (lines) {
			table.write(entry, "line", toLight(lines.color.r), toLight(lines.color.g), toLight(lines.color.b), lines.alpha);
		}
		if (morphs) {
			table.write(entry, "shapes", shown.getTotalVertices(), morphs.numTargets, 0, 0);
		}
		table.write(entry, "lights", ...this.masks.bitsFor(copy.hiddenLights, most));
	}

	/** Which lights count for all others. */
	updateCommon(): void {
		for (const { entry, hidden, most } of this.common.values()) {
			this.table.write(entry, "lights", ...this.masks.bitsFor(hidden, most));
		}
	}
}
