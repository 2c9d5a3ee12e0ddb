// Creates all objects of a file in one go, after its data is loaded.
//
// glTF uses right-handed coordinates. The data isn't converted: everything is below the node "__root__", which mirrors the z
// axis. So positions, animations and skins keep the numbers of the file.

import {
	LinesMesh,
	Material,
	Matrix,
	Mesh,
	type MorphTargetManager,
	type Node,
	type PBRMaterial,
	Quaternion,
	type Scene,
	TransformNode,
	Vector3,
} from "korvale";
import { AccessorReader } from "./accessors.ts";
import { buildAnimation } from "./animations.ts";
import { buildCamera, buildLight } from "./camerasAndLights.ts";
import { entry, numbers } from "./checks.ts";
import { drawnAs, GeometryReader } from "./geometry.ts";
import type { GltfNode, GltfPrimitive } from "./gltfTypes.ts";
import { MaterialReader } from "./materials.ts";
import { NodeTree } from "./nodeTree.ts";
import type { GltfResources, GltfSource } from "./resources.ts";
import { buildSkin } from "./skins.ts";
import { TextureReader } from "./textures.ts";

/**
 * `names` limits the nodes to those that the tree selects for them; null builds all.
 */
export function buildScene(source: GltfSource, resources: GltfResources, scene: Scene, names: Set<string> | null): void {
	new SceneBuilder(source, resources, scene).build(names);
}

/**
 * Builds one file, in an order that matters: nodes first, then skinned meshes, then animations.
 * Each step looks up what the earlier ones left in `_nodes` and `_morphs`.
 */
class SceneBuilder {
	private readonly _accessors: AccessorReader;
	private readonly _geometries: GeometryReader;
	private readonly _materials: MaterialReader;
	private readonly _tree: NodeTree;
	/**
	 * By the node's index in the file. Nodes that weren't wanted, or whose transform has no
	 * meaning, are missing, so every lookup needs an answer for that.
	 */
	private readonly _nodes = new Map<number, TransformNode>();
	/**
	 * A list, because each primitive of a mesh gets a manager of its own.
	 */
	private readonly _morphs = new Map<number, MorphTargetManager[]>();
	private readonly _joints: Set<number>;
	private readonly _root: Mesh;

	constructor(
		private readonly _source: GltfSource,
		resources: GltfResources,
		private readonly _scene: Scene,
	) {
		const { json } = _source;
		this._root = new Mesh("__root__", _scene);
		this._root.id = "__root__";
		this._root.rotationQuaternion = Quaternion.Identity();
		// A point at (1, 2, 3) in the file ends up at (1, 2, -3) in the scene.
		this._root.scaling = new Vector3(1, 1, -1);
		this._accessors = new AccessorReader(json, resources.views, resources.unpacked);
		this._geometries = new GeometryReader(this._accessors, _scene);
		this._materials = new MaterialReader(json, new TextureReader(_source, resources, _scene), _scene);
		this._tree = new NodeTree(json);
		this._joints = new Set((json.skins ?? []).flatMap(({ joints }) => joints));
	}

	build(names: Set<string> | null): void {
		const { json } = this._source;
		// Null when no names were given, which lets the filter below keep everything. An empty set
		// still goes to the tree.
		const selected = names && this._tree.select(names);
		// Joints are needed wherever they are.
		const wanted = [...this._tree.parents.keys()].filter((index) => !selected || selected.has(index) || this._joints.has(index));
		for (const index of wanted) {
			this._buildNode(index);
		}
		// A second pass, since a skin's joints may come later in the file than the mesh that uses
		// them.
		for (const index of wanted) {
			this._buildSkinnedMesh(index);
		}
		// Last, because channels are tied to nodes and to morph targets, and skinned meshes add
		// theirs only in the pass above.
		for (const [index, animation] of (json.animations ?? []).entries()) {
			buildAnimation(animation, index, this._nodes, this._morphs, this._accessors, this._scene);
		}
	}

	/**
	 * Topmost nodes hang under the root, and so do nodes whose parent wasn't built. A child built
	 * before its parent would silently land there too.
	 */
	private _parentOf(index: number): Node {
		return this._nodes.get(this._tree.parents.get(index) ?? -1) ?? this._root;
	}

	/** Parents come before their children. */
	private _buildNode(index: number): void {
		const record = entry(this._source.json.nodes, index, "node");
		const isSkinned = record.mesh !== undefined && record.skin !== undefined;
		// Such a node is still built if it has children or is itself a joint, since others then
		// depend on its transform.
		if (isSkinned && !record.children?.length && !this._joints.has(index)) {
			// Its transform has no meaning: the skin says where the mesh is.
			return;
		}
		// Null for skinned nodes as well: their meshes come from `_buildSkinnedMesh`.
		const mesh = record.mesh === undefined || isSkinned ? null : entry(this._source.json.meshes, record.mesh, "mesh");
		const [name, id] = [this._tree.nameOf(index), this._tree.idOf(index)];
		let node: TransformNode;
		// A mesh with one primitive is the node itself. With more, a plain node carries the
		// transform and the parts hang below it.
		if (mesh?.primitives.length === 1) {
			[node] = this._buildMeshes(index, record, this._parentOf(index), name, id) as [Mesh];
		} else {
			node = new TransformNode(name, this._scene);
			node.id = id;
			node.parent = this._parentOf(index);
			if (mesh) {
				this._buildMeshes(index, record, node, name, id);
			}
		}
		// Comes before the light, which reads the node's world matrix to learn its scale.
		writeNodeTransform(node, record);
		this._nodes.set(index, node);

		if (record.camera !== undefined) {
			buildCamera(entry(this._source.json.cameras, record.camera, "camera"), name, node, this._scene);
		}
		const light = record.extensions?.KHR_lights_punctual?.light;
		if (light !== undefined) {
			buildLight(entry(this._source.json.extensions?.KHR_lights_punctual?.lights, light, "light"), name, node, this._scene);
		}
	}

	/** One mesh for each part with a material of its own. */
	private _buildMeshes(index: number, record: GltfNode, parent: Node, name: string, id: string): Mesh[] {
		const mesh = entry(this._source.json.meshes, record.mesh!, "mesh"); // asked for only with one
		const isSingle = mesh.primitives.length === 1;
		// The node's own weights replace those of the mesh as a whole; they aren't mixed.
		const weights = record.weights ?? mesh.weights ?? [];
		return mesh.primitives.map((primitive, part) => {
			// A node "Hull" with two primitives gives "Hull_primitive0" and "Hull_primitive1". A
			// single one keeps the plain name, because it is the node.
			const partName = isSingle ? name : `${name}_primitive${part}`;
			const partId = isSingle ? id : `${id}/primitive${part}`;
			// The geometry's id names the mesh and not the node, so nodes that show the same mesh
			// ask for the same geometry.
			const built = this._buildPart(primitive, partName, `mesh${record.mesh}/primitive${part}`);
			built.id = partId;
			built.parent = parent;
			built.morphTargetManager = this._geometries.readMorphTargets(mesh, primitive, built.geometry!, weights, partId);
			if (built.morphTargetManager) {
				// Appended rather than set, or only the last part would follow the animated
				// weights.
				this._morphs.set(index, [...(this._morphs.get(index) ?? []), built.morphTargetManager]);
			}
			const instancing = record.extensions?.EXT_mesh_gpu_instancing;
			if (instancing) {
				built.thinInstanceAdd(this._geometries.readInstances(instancing));
			}
			return built;
		});
	}

	private _buildPart(primitive: GltfPrimitive, name: string, geometryId: string): Mesh {
		const mode = primitive.mode ?? drawnAs.triangles;
		// Relies on the line modes having consecutive numbers, from `lines` to `lineStrip`.
		const isLines = mode >= drawnAs.lines && mode <= drawnAs.lineStrip;
		const mesh = isLines ? new LinesMesh(name, this._scene) : new Mesh(name, this._scene);
		this._geometries.read(primitive, geometryId).applyToMesh(mesh);
		const material = this._materials.read(primitive.material);
		if (mesh instanceof LinesMesh) {
			// Lines take a colour instead of the material. The material's is linear, so it is
			// converted.
			mesh.color = (material as PBRMaterial).albedoColor.toGammaSpace(); // the reader makes this kind only
			mesh.alpha = material.alpha;
			return mesh;
		}
		mesh.material = material;
		// Triangles have the opposite winding order to the engine's own.
		mesh.sideOrientation = Material.ClockWiseSideOrientation;
		// Without normals in the file, each triangle is lit as a flat face.
		mesh.useFlatShading = primitive.attributes?.NORMAL === undefined;
		if (mode === drawnAs.points) {
			// A clone, because other parts may use the same material for triangles, and they would
			// turn into points with it.
			const points = material.clone(`${material.name} (points)`) as PBRMaterial; // the reader makes this kind only
			points.pointsCloud = true;
			// Without normals nothing says which side the light meets.
			points.unlit ||= mesh.useFlatShading;
			mesh.material = points;
		}
		return mesh;
	}

	/**
	 * By the skin's index, so that meshes with the same skin share one skeleton.
	 */
	private readonly _skins = new Map<number, ReturnType<typeof buildSkin>>();

	/** Where its skeleton's topmost joints hang, since the bones' matrices start there. */
	private _buildSkinnedMesh(index: number): void {
		const { json } = this._source;
		const record = entry(json.nodes, index, "node");
		if (record.mesh === undefined || record.skin === undefined) {
			return;
		}
		const skin = this._skins.get(record.skin) ?? buildSkin(record.skin, json, this._tree, this._nodes, this._accessors, this._scene);
		this._skins.set(record.skin, skin);
		// If the node was built as well, it already has the plain name and id. The mesh of a node
		// "Arm" is then called "Arm_mesh", which keeps the two apart.
		const hasNode = this._nodes.has(index);
		const [name, id] = [this._tree.nameOf(index), this._tree.idOf(index)];
		// The root takes over if that node has no entry.
		const space = this._nodes.get(skin.space) ?? this._root;
		for (const mesh of this._buildMeshes(index, record, space, hasNode ? `${name}_mesh` : name, hasNode ? `${id}/mesh` : id)) {
			mesh.skeleton = skin.skeleton;
			mesh.rotationQuaternion = Quaternion.Identity();
		}
	}
}

function writeNodeTransform(node: TransformNode, { matrix, translation, rotation, scale }: GltfNode): void {
	// Has to be set first: `decompose` writes into this object and into the node's existing
	// scaling and position.
	node.rotationQuaternion = Quaternion.Identity();
	// A matrix wins, and separate parts beside it are ignored.
	if (matrix) {
		// The zeros only tell `numbers` to expect 16 values. They are never used, since the matrix
		// is known to be there.
		const values = numbers(matrix, new Array(16).fill(0), "a node's matrix");
		Matrix.FromArray(values).decompose(node.scaling, node.rotationQuaternion, node.position);
		return;
	}
	node.position = Vector3.FromArray(numbers(translation, [0, 0, 0], "a node's translation"));
	node.rotationQuaternion = Quaternion.FromArray(numbers(rotation, [0, 0, 0, 1], "a node's rotation"));
	node.scaling = Vector3.FromArray(numbers(scale, [1, 1, 1], "a node's scale"));
}
