import {
	type AbstractMesh,
	type BoundingInfo,
	Color3,
	CreateBoxVertexData,
	CreateCapsuleVertexData,
	CreateSphereVertexData,
	Geometry,
	Mesh,
	MeshDebugPlugin,
	type Node,
	PBRMaterial,
	type PlainRecord,
	RegisterNodeType,
	type Scene,
	type TransformNode,
	VertexData,
} from "korvale";
import { isMesh } from "../../tools/guards/nodes.ts";
import { replaceGeometry } from "../../tools/mesh/replace-geometry.ts";
import { giveNewIds } from "../../tools/new-ids.ts";

export type CollisionMeshType = "none" | "cube" | "sphere" | "capsule" | "lod";

/** How far a simplified copy goes: a hundredth of the triangles. */
const simplification = { distance: 100, quality: 0.01, optimizeMesh: true };

/** With only a hundredth of its triangles, a simple mesh would have no volume, and everything would pass through. It is used as it is. */
const minTrianglesToSimplify = 1200;

/**
 * A simple invisible shape that stands for a mesh in collision tests. It hangs under the mesh, with one instance under
 * each instance of the mesh.
 */
export class CollisionMesh extends Mesh {
	type: CollisionMeshType = "none";

	/** One for all collision meshes: black wires, drawn only while the user looks at the choices of shapes. */
	static _debugMaterial: PBRMaterial | null = null;

	constructor(
		name: string,
		scene: Scene,
		parent?: Node | null,
		source?: Mesh | null,
		doNotCloneChildren?: boolean,
		clonePhysicsImpostor?: boolean,
	) {
		super(name, scene, parent, source, doNotCloneChildren, clonePhysicsImpostor);
		giveNewIds(this);
		this.metadata = { isCollisionMesh: true };
		if (source instanceof CollisionMesh) {
			this.type = source.type;
		}
	}

	override getClassName(): string {
		return "CollisionMesh";
	}

	/** Takes the shape of the given kind that fits the mesh as it is now, deformed or not. */
	async setType(type: CollisionMeshType, sourceMesh: AbstractMesh): Promise<void> {
		const bounds = measure(sourceMesh);
		this.type = type;
		if (type === "lod") {
			await this._createLodCollisionMesh(sourceMesh);
		} else if (type !== "none") {
			this._applyVertexData(shapes[type](bounds));
			place(this, type, bounds);
		}
		// Another shape may have replaced it while this one was made.
		if (!this.geometry || this.isDisposed()) {
			return;
		}
		this.material = this._createMaterial();
		if (isMesh(sourceMesh)) {
			this.updateInstances(sourceMesh, bounds);
		}
	}

	/** Gives every instance of the mesh its own instance of this shape. Those that there are stay: undo and redo may hold them. */
	updateInstances(sourceMesh: AbstractMesh, bounds: BoundingInfo = measure(sourceMesh)): void {
		for (const instance of this.instances) {
			place(instance, this.type, bounds);
		}
		this.addMissingInstances(sourceMesh, bounds);
	}

	/** Only for instances of the mesh that have none yet: undo takes new ones away again, and must find the others as they were. */
	addMissingInstances(sourceMesh: AbstractMesh, bounds: BoundingInfo = measure(sourceMesh)): void {
		if (!isMesh(sourceMesh)) {
			return;
		}
		const covered = new Set(this.instances.map(({ parent }) => parent));
		for (const sourceInstance of sourceMesh.instances.filter((instance) => !covered.has(instance))) {
			const instance = this.createInstance(this.name);
			instance.parent = sourceInstance;
			giveNewIds(instance);
			instance.isVisible = false;
			instance.metadata = { isCollisionMesh: true };
			place(instance, this.type, bounds);
		}
	}

	/** Only exported nodes and scenes name the shape here. */
	override _readRecord({ collisionMeshType }: PlainRecord): void {
		if (collisionMeshType) {
			this.completeReading(collisionMeshType);
		}
	}

	/** To be called once it is read from a scene folder, where it and its instances stand as plain meshes. */
	completeReading(type: CollisionMeshType): void {
		this.type = type;
		this.material = this._createMaterial();
		for (const node of [this, ...this.instances]) {
			node.isVisible = false;
			node.metadata = { ...node.metadata, isCollisionMesh: true };
		}
	}

	private _applyVertexData(vertexData: VertexData) {
		replaceGeometry(this, new Geometry("", this.getScene(), vertexData));
	}

	private async _createLodCollisionMesh(sourceMesh: AbstractMesh) {
		if (!isMesh(sourceMesh)) {
			return;
		}
		if (sourceMesh.getTotalIndices() / 3 < minTrianglesToSimplify) {
			this._applyVertexData(VertexData.ExtractFromMesh(sourceMesh, true));
			return;
		}
		await sourceMesh.simplify([simplification], (simplified) => {
			const geometry = simplified.geometry;
			if (geometry && !this.isDisposed()) {
				replaceGeometry(this, geometry);
			}
			sourceMesh.removeLODLevel(simplified);
			simplified.dispose(false, false);
		});
	}

	private _createMaterial(): PBRMaterial {
		const known = CollisionMesh._debugMaterial;
		if (known && !known.isDisposed && known.getScene() === this.getScene()) {
			return known;
		}
		const material = new PBRMaterial(this.name, this.getScene());
		giveNewIds(material);
		material.unlit = true;
		MeshDebugPlugin.PrepareMesh(this);
		new MeshDebugPlugin(material, {
			mode: MeshDebugPlugin.MODE_TRIANGLES,
			wireframeThickness: 1,
			wireframeTrianglesColor: Color3.Black(),
		});
		CollisionMesh._debugMaterial = material;
		return material;
	}
}

/** Unit shapes; `place` stretches them over the mesh. The capsule has its size in itself: stretched, its caps would not be round. */
const shapes: Record<"cube" | "sphere" | "capsule", (bounds: BoundingInfo) => VertexData> = {
	cube: () => CreateBoxVertexData({ size: 1 }),
	sphere: () => CreateSphereVertexData({ diameter: 1, segments: 16 }),
	capsule({ boundingBox }) {
		const { x: width, y: height, z: depth } = boundingBox.maximum.subtract(boundingBox.minimum);
		const radius = Math.max(width, depth) / 2;
		return CreateCapsuleVertexData({ height, radius, subdivisions: 16, tessellation: 16, capSubdivisions: 12, topCapSubdivisions: 12 });
	},
};

function measure(mesh: AbstractMesh): BoundingInfo {
	return mesh.refreshBoundingInfo({ applyMorph: true, applySkeleton: true }).getBoundingInfo();
}

/** Puts a shape, or an instance of it, over the mesh under which it hangs. */
function place(node: TransformNode, type: CollisionMeshType, { boundingBox, boundingSphere }: BoundingInfo) {
	if (type === "cube") {
		node.position.copyFrom(boundingBox.center);
		node.scaling.copyFrom(boundingBox.maximum.subtract(boundingBox.minimum));
	} else if (type === "sphere") {
		node.position.copyFrom(boundingSphere.center);
		node.scaling.copyFrom(boundingSphere.maximum.subtract(boundingSphere.minimum));
	} else if (type === "capsule") {
		node.position.copyFrom(boundingSphere.center);
	}
}

RegisterNodeType("CollisionMesh", (name, scene) => new CollisionMesh(name, scene));

declare module "../../tools/guards/own-kinds.ts" {
	interface OwnKinds {
		CollisionMesh: CollisionMesh;
	}
}
