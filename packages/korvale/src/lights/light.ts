import type { Camera } from "../cameras/index.ts";
import { Color3 } from "../maths/color.ts";
import { Matrix } from "../maths/matrix.ts";
import { Vector3 } from "../maths/vector3.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { ParseFields, SerializeFields } from "../misc/fieldSerializer.ts";
import type { PlainRecord } from "../misc/plainRecord.ts";
import { BuildNodeOfType, RegisterClass } from "../misc/registries.ts";
import { placeClone } from "../scene/clones.ts";
import { Node } from "../scene/node.ts";
import { readNodeRecord } from "../scene/nodeRecord.ts";
import type { ListName } from "../scene/objectLists.ts";
import type { Scene } from "../scene/scene.ts";
import type { WorldMatrix } from "../scene/worldMatrix.ts";
import type { ShadowGenerator } from "./shadowGenerator.ts";

/** The shadow generators of a light: camera → generator, with null for all cameras without one of their own. */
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
	/** How far the light reaches, in scene units; for point and spot lights. */
	range: number = Number.MAX_VALUE;
	/**
	 * How many units are a metre in the light's own space, for lights from files with physical units. The intensity of such a
	 * light falls with the square of the distance, and its range scales with its parents. Null: uses the engine's softer falloff.
	 */
	unitsPerMeter: number | null = null;
	/** The size of the light source. Larger ones have softer highlights. */
	radius = 0.00001;
	intensityMode: number = Light.INTENSITYMODE_AUTOMATIC;
	shadowEnabled = true;
	/** If not empty, only these meshes are lit. */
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

	/** Lights neither rotate nor scale their children. */
	protected override _composeLocal(result: Matrix): void {
		const { position } = this as { position?: Vector3 };
		result.copyFrom(identity);
		if (position) {
			result.setTranslation(position);
		}
	}

	/** World units per metre, for lights with physical units; see `unitsPerMeter`. */
	get worldUnitsPerMeter(): number | null {
		return this.unitsPerMeter === null ? null : this.unitsPerMeter * (this.worldMatrix.meanScale() || 1);
	}

	/** How far the light reaches in world units. */
	get worldRange(): number {
		const { worldUnitsPerMeter, unitsPerMeter, range } = this;
		return worldUnitsPerMeter && unitsPerMeter ? (range / unitsPerMeter) * worldUnitsPerMeter : range;
	}

	/** Whether a part of the mesh may be near enough. */
	reaches({ boundingInfo }: AbstractMesh, range = this.worldRange): boolean {
		const { centerWorld, radiusWorld } = boundingInfo.boundingSphere;
		const { m } = this.worldMatrix;
		return Math.hypot(centerWorld.x - m[12]!, centerWorld.y - m[13]!, centerWorld.z - m[14]!) < range + radiusWorld;
	}

	getAbsolutePosition(): Vector3 {
		return this.getWorldMatrix().getTranslation();
	}

	/** Without a camera: the generator for all cameras without one of their own. */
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
			placeClone(this, clone, parent, doNotCloneChildren);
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

	/** Creates a light of the record's type; null if it is unknown. */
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
