import type { LightMasks } from "../lights/lightMasks.ts";
import { colorToLinear } from "../surface/surfaceReader.ts";
import { meshRows, ValueTable } from "../valueTable.ts";
import type { MeshCopy } from "./meshCopy.ts";
import { asLines, type MeshLook } from "./meshLook.ts";

/** The entry that is shared by all meshes without values of their own. */
export interface CommonValues {
	key: string;
	entry: number;
	/** Indices of lights that don't reach them. */
	hiddenLights: string;
	maxLights: number;
	/** The number of lights when it was written. */
	lightCount: number;
	/** Meshes that have it. */
	users: number;
}

/** Values of meshes for the shader. Most meshes have none of their own and share an entry. */
export class MeshValues {
	readonly table = new ValueTable(meshRows);
	private readonly masks: LightMasks;
	private readonly common = new Map<string, CommonValues>();

	constructor(masks: LightMasks) {
		this.masks = masks;
	}

	/** Gives the mesh the entry that it needs at present. */
	assign(copy: MeshCopy): void {
		const { shown, isTransparent, hasOverlay, hasMorphTargets, receivesShadows, hiddenLights, maxLights } = copy.look;
		const needsOwn = isTransparent || hasOverlay || hasMorphTargets || asLines(shown!) !== null;
		if (needsOwn) {
			if (copy.ownEntry === null) {
				this.release(copy);
				copy.ownEntry = this.table.take();
			}
			copy.meshEntry = copy.ownEntry;
			return;
		}
		const key = `${receivesShadows}|${hiddenLights}|${maxLights}`;
		const common = this.common.get(key) ?? this.addCommon(key, copy.look);
		common.users++;
		this.release(copy);
		copy.commonValues = common;
		copy.meshEntry = common.entry;
	}

	private addCommon(key: string, { receivesShadows, hiddenLights, maxLights }: MeshLook): CommonValues {
		const common = { key, entry: this.table.take(), hiddenLights, maxLights, lightCount: -1, users: 0 };
		this.common.set(key, common);
		this.table.write(common.entry, "look", 1, receivesShadows ? 1 : 0, 0, 0);
		return common;
	}

	/** A mesh that moves from light to light uses many entries, so unused ones are freed. */
	release(copy: MeshCopy): void {
		const { ownEntry, commonValues } = copy;
		copy.ownEntry = copy.commonValues = null;
		if (ownEntry !== null) {
			this.table.giveBack(ownEntry);
		}
		if (commonValues && --commonValues.users === 0) {
			this.common.delete(commonValues.key);
			this.table.giveBack(commonValues.entry);
		}
	}

	/** The values of a mesh that has an entry of its own. */
	write({ mesh, look, parts }: MeshCopy, entry: number): void {
		const { morphTargetManager } = look;
		const shown = look.shown!; // drawn meshes have one
		const { table } = this;
		table.write(entry, "look", mesh.visibility, look.receivesShadows ? 1 : 0, mesh.overlayAlpha, 0);
		const { r, g, b } = mesh.overlayColor;
		table.write(entry, "overlay", colorToLinear(r), colorToLinear(g), colorToLinear(b), 0);
		const lines = asLines(shown);
		if (lines) {
			table.write(entry, "line", colorToLinear(lines.color.r), colorToLinear(lines.color.g), colorToLinear(lines.color.b), lines.alpha);
		}
		if (morphTargetManager) {
			table.write(entry, "morphTargets", shown.getTotalVertices(), morphTargetManager.numTargets, parts[0]?.geometry.firstVertex ?? 0, 0);
		}
		this.writeLights(entry, look);
	}

	private writeLights(entry: number, { hiddenLights, maxLights }: { hiddenLights: string; maxLights: number }): void {
		const [a, b, c, d, ...others] = this.masks.bitsFor(hiddenLights, maxLights) as [number, number, number, number]; // two rows
		this.table.write(entry, "lights", a, b, c, d);
		this.table.write(entry, "moreLights", ...(others as unknown as [number, number, number, number]));
	}

	/** Which lights count for all others. */
	updateCommon(): void {
		const { lightCount } = this.masks;
		for (const common of this.common.values()) {
			if (common.lightCount !== lightCount) {
				common.lightCount = lightCount;
				this.writeLights(common.entry, common);
			}
		}
	}
}
