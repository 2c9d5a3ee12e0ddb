import type { PlainRecord } from "../misc/plainRecord.ts";
import type { Scene } from "../scene/scene.ts";
import { type GaussianSplattingMesh, GaussianSplattingMeshBase } from "./gaussianSplattingMesh.ts";

const source = Symbol("source");

/** Shows a capture at one place of the scene. */
export class GaussianSplattingPartProxyMesh extends GaussianSplattingMeshBase {
	[source]: GaussianSplattingMesh | null = null;

	override getClassName(): string {
		return "GaussianSplattingPartProxyMesh";
	}

	/** What it shows. Several parts may share one. */
	get baseGaussianSplattingMesh(): GaussianSplattingMesh | null {
		return this[source];
	}

	set baseGaussianSplattingMesh(mesh: GaussianSplattingMesh | null) {
		this[source] = mesh;
		mesh?._getHull()?.applyToMesh(this);
	}

	override serialize(): PlainRecord {
		const { name, id, uniqueId, metadata, parent, position, rotation, rotationQuaternion, scaling } = this;
		return {
			name,
			id,
			uniqueId,
			metadata,
			isEnabled: this.isEnabled(false),
			...(parent && { parentId: parent.uniqueId }),
			position: position.asArray(),
			rotation: rotation.asArray(),
			...(rotationQuaternion && { rotationQuaternion: rotationQuaternion.asArray() }),
			scaling: scaling.asArray(),
		};
	}
}

/** Makes the parts of a scene, which are all drawn in one order: so captures that reach into each other cover rightly. */
export class GaussianSplattingCompoundMesh {
	/** The places of all parts stand in one table of the graphics card. */
	static readonly MaxPartCount = 1024;

	readonly name: string;
	private readonly _scene: () => Scene;

	constructor(name: string, scene: Scene) {
		this.name = name;
		this._scene = () => scene;
	}

	/** Those that are in the scene at present. */
	get parts(): GaussianSplattingPartProxyMesh[] {
		return this._scene().meshes.filter((mesh) => mesh instanceof GaussianSplattingPartProxyMesh);
	}

	get partCount(): number {
		return this.parts.length;
	}

	/** Null when there are as many as can be drawn. */
	addPart(mesh: GaussianSplattingMesh): GaussianSplattingPartProxyMesh | null {
		if (this.partCount >= GaussianSplattingCompoundMesh.MaxPartCount) {
			return null;
		}
		const part = new GaussianSplattingPartProxyMesh(mesh.name, this._scene());
		part.baseGaussianSplattingMesh = mesh;
		return part;
	}

	removePart(index: number): void {
		this.parts[index]?.dispose();
	}
}
