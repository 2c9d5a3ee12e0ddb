import type { Camera } from "../cameras/index.ts";
import { Color3 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { ParseFields, SerializeFields } from "../misc/fieldSerializer.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { BuildNodeOfType, RegisterClass } from "../misc/registries.ts";
import { Node } from "../scene/node.ts";
import { readNodeRecord } from "../scene/nodeRecord.ts";
import type { ListName } from "../scene/objectLists.ts";
import type { Scene } from "../scene/scene.ts";
import { cloneChildren } from "../scene/transformNode.ts";
import type { WorldMatrix } from "../scene/worldMatrix.ts";
import type { ShadowGenerator } from "./shadowGenerator.ts";

/** The shadow generators of a light: by the camera that each was made for, null for all others. */
export const shadowGenerators = Symbol("shadow generators");

export class Light extends Node {
	static readonly INTENSITYMODE_AUTOMATIC = 0;
	/** Lumen. */
	static readonly INTENSITYMODE_LUMINOUSPOWER = 1;
	/** Lumen per steradian. */
	static readonly INTENSITYMODE_LUMINOUSINTENSITY = 2;
	/** Lux. */
	static readonly INTENSITYMODE_ILLUMINANCE = 3;
	/** Nit. */
	static readonly INTENSITYMODE_LUMINANCE = 4;

	static serializedFields: Record<string, "value" | "color3" | "vector3"> = {
		diffuse: "color3",
		specular: "color3",
		intensity: "value",
		range: "value",
		radius: "value",
		intensityMode: "value",
		shadowEnabled: "value",
	};

	diffuse = new Color3(1, 1, 1);
	specular = new Color3(1, 1, 1);
	intensity = 1;
	/** How far it reaches, in the units of the scene; for point and spot lights. */
	range: number = Number.MAX_VALUE;
	/**
	 * How many units of the light's own space make a metre, for files that state lights in units of measurement. Such a light
	 * falls off with the square of the distance, and its range grows with its parents. Null: the engine's softer rule.
	 */
	unitsPerMeter: number | null = null;
	/** Size of the source, which softens its highlights. */
	radius = 0.00001;
	intensityMode: number = Light.INTENSITYMODE_AUTOMATIC;
	shadowEnabled = true;
	/** When not empty, only these are lit. */
	includedOnlyMeshes: AbstractMesh[] = [];
	excludedMeshes: AbstractMesh[] = [];

	[shadowGenerators]: Map<Camera | null, ShadowGenerator> = new Map();

	override get _listName(): ListName {
		return "lights";
	}

	override getClassName(): string {
		return "Light";
	}

	protected override _standsAsBefore(world: WorldMatrix, parent: Node | null, parentVersion: number): boolean {
		const { position = origin } = this as { position?: Vector3 };
		return world.isMadeOf(parent, parentVersion, position, origin, 0, origin);
	}

	/** Lights neither rotate nor scale what hangs under them. */
	protected override _composeLocal(result: Matrix): void {
		const { position } = this as { position?: Vector3 };
		result.copyFrom(identity);
		if (position) {
			result.setTranslation(position);
		}
	}

	/** Units of the world in a metre, for a light that has such; see `unitsPerMeter`. */
	get worldUnitsPerMeter(): number | null {
		return this.unitsPerMeter === null ? null : this.unitsPerMeter * (Math.cbrt(Math.abs(this.worldMatrix.determinant())) || 1);
	}

	/** How far it reaches in the world. */
	get worldRange(): number {
		const { worldUnitsPerMeter, unitsPerMeter, range } = this;
		return worldUnitsPerMeter && unitsPerMeter ? (range / unitsPerMeter) * worldUnitsPerMeter : range;
	}

	getAbsolutePosition(): Vector3 {
		return this.getWorldMatrix().getTranslation();
	}

	/** Without a camera: the default one. */
	getShadowGenerator(camera: Camera | null = null): ShadowGenerator | null {
		return this[shadowGenerators].get(camera) ?? null;
	}

	getShadowGenerators(): Map<Camera | null, ShadowGenerator> | null {
		return this[shadowGenerators].size > 0 ? this[shadowGenerators] : null;
	}

	// ── Copies and files ──

	clone(name: string, parent: Node | null = null, doNotCloneChildren = false): Light | null {
		const { id: _id, uniqueId: _uniqueId, parentId: _parentId, ...record } = this.serialize();
		const clone = Light.Parse({ ...record, name }, this.getScene());
		if (clone) {
			clone.parent = parent;
		}
		if (clone && !doNotCloneChildren) {
			cloneChildren(this, clone);
		}
		return clone;
	}

	override serialize(record: PlainRecord = {}): PlainRecord {
		super.serialize(record);
		SerializeFields(this, record);
		if (this.unitsPerMeter !== null) {
			record.unitsPerMeter = this.unitsPerMeter;
		}
		for (const name of ["includedOnlyMeshes", "excludedMeshes"] as const) {
			if (this[name].length > 0) {
				record[`${name}Ids`] = this[name].map((mesh) => mesh.id);
			}
		}
		return record;
	}

	protected readRecord(record: PlainRecord): void {
		readNodeRecord(this, record);
		ParseFields(this, record, this.getScene());
		this.unitsPerMeter = record.unitsPerMeter ?? this.unitsPerMeter;
		for (const name of ["includedOnlyMeshes", "excludedMeshes"] as const) {
			const ids: string[] = record[`${name}Ids`] ?? [];
			this[name] = ids.map((id) => this.getScene().getMeshById(id)).filter((mesh) => mesh !== null);
		}
	}

	/** Builds the kind that the record names; null for a kind nobody knows. */
	static Parse(record: PlainRecord, scene: Scene): Light | null {
		const node = BuildNodeOfType(record.type, record.name ?? "", scene);
		if (!(node instanceof Light)) {
			node?.dispose();
			return null;
		}
		node.readRecord(record);
		return node;
	}

	override dispose(doNotRecurse?: boolean, disposeMaterialAndTextures?: boolean): void {
		for (const generator of [...this[shadowGenerators].values()]) {
			generator.dispose();
		}
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
	}
}

const identity = new Matrix();
const origin = Vector3.Zero();

RegisterClass("KORVALE.Light", Light);
