// Writes a small human as a .glb: boxes on bones that are named as by the common character services. In metres, looking along +Z.

export interface CharacterOptions {
	/** Before each bone's name. */
	prefix?: string;
	/** How far the arms hang below straight out, in degrees. */
	armsDown?: number;
	/** A bone above the hips. */
	hasExtraRoot?: boolean;
	/** The skeleton stands under a node that is turned by 90° and scaled, as exporters write it. */
	hasArmature?: boolean;
	/** A mesh that hangs under the head's joint. */
	hasHelmet?: boolean;
	/** Of something else, before the character's own. */
	hasSecondSkeleton?: boolean;
	/** Of each bone's box, along each edge. */
	subdivisions?: number;
}

type Triple = [number, number, number];

interface Joint {
	name: string;
	/**
	 * Index in the list of joints, or -1 for one without a parent. It is not a node's number.
	 */
	parent: number;
	position: Triple;
	/** Where the bone ends, and half the thickness of its box; nothing for joints without skin. */
	end?: Triple;
	/**
	 * In metres, added on all sides of the bone.
	 */
	half?: number;
}

const centimetres = 0.01;

/**
 * Lists parents before their children, because a parent is looked up among the joints that are
 * already there.
 */
function listJoints({ prefix = "", armsDown = 0, hasExtraRoot }: CharacterOptions): Joint[] {
	const joints: Joint[] = [];
	const add = (name: string, parent: string | null, position: Triple, end?: Triple, half?: number) => {
		// Without a parent this looks for a name that ends in "null", finds none and gives -1.
		const index = joints.findIndex((joint) => joint.name === prefix + parent);
		joints.push({ name: prefix + name, parent: index, position, end, half });
	};
	if (hasExtraRoot) {
		add("Root", null, [0, 0, 0]);
	}
	add("Hips", hasExtraRoot ? "Root" : null, [0, 1, 0], [0, 1.1, 0], 0.13);
	add("Spine", "Hips", [0, 1.1, 0], [0, 1.25, 0], 0.13);
	add("Spine1", "Spine", [0, 1.25, 0], [0, 1.4, 0], 0.14);
	add("Spine2", "Spine1", [0, 1.4, 0], [0, 1.5, 0], 0.14);
	add("Neck", "Spine2", [0, 1.52, 0], [0, 1.58, 0], 0.05);
	add("Head", "Neck", [0, 1.6, 0], [0, 1.8, 0], 0.09);
	const angle = (armsDown * Math.PI) / 180;
	for (const [side, sign] of [
		["Left", 1],
		["Right", -1],
	] as const) {
		// Positions are worked out in the world, not relative to the parent. With 90 degrees the
		// hand's joint, 0.54 along the arm, keeps x at 0.18 and hangs at a height of 0.91.
		const alongArm = (length: number): Triple => [sign * (0.18 + length * Math.cos(angle)), 1.45 - length * Math.sin(angle), 0];
		add(`${side}Shoulder`, "Spine2", [sign * 0.06, 1.45, 0]);
		add(`${side}Arm`, `${side}Shoulder`, alongArm(0), alongArm(0.27), 0.045);
		add(`${side}ForeArm`, `${side}Arm`, alongArm(0.28), alongArm(0.53), 0.04);
		add(`${side}Hand`, `${side}ForeArm`, alongArm(0.54), alongArm(0.7), 0.03);
		add(`${side}UpLeg`, "Hips", [sign * 0.1, 0.95, 0], [sign * 0.1, 0.54, 0], 0.07);
		add(`${side}Leg`, `${side}UpLeg`, [sign * 0.1, 0.52, 0], [sign * 0.1, 0.12, 0], 0.05);
		add(`${side}Foot`, `${side}Leg`, [sign * 0.1, 0.08, 0], [sign * 0.1, 0.04, 0.12], 0.04);
		add(`${side}ToeBase`, `${side}Foot`, [sign * 0.1, 0.03, 0.14], [sign * 0.1, 0.03, 0.2], 0.03);
	}
	return joints;
}

/**
 * Collects the boxes of one mesh. Each vertex has three numbers in positions and four in joints.
 */
class Geometry {
	readonly positions: number[] = [];
	readonly joints: number[] = [];
	readonly indices: number[] = [];

	/** Six grids around the line from one point to another. */
	addBox({ position, end, half }: Required<Pick<Joint, "position" | "end" | "half">>, joint: number, subdivisions: number): void {
		// The box grows by half the thickness along the bone as well, so neighbours overlap: the
		// spine's, from 1.1 to 1.25, fills 0.97 to 1.38.
		const low = position.map((value, axis) => Math.min(value, end[axis]!) - half) as Triple;
		const high = position.map((value, axis) => Math.max(value, end[axis]!) + half) as Triple;
		for (const axis of [0, 1, 2]) {
			// The two other axes in cyclic order, so that u, v and the axis are right-handed. The
			// order of the corners below relies on it.
			const [u, v] = [(axis + 1) % 3, (axis + 2) % 3];
			for (const side of [low, high]) {
				// Every side has vertices of its own, numbered on from those of earlier boxes.
				const first = this.positions.length / 3;
				for (let i = 0; i <= subdivisions; i++) {
					for (let j = 0; j <= subdivisions; j++) {
						const point = [...side];
						point[u] = low[u]! + ((high[u]! - low[u]!) * i) / subdivisions;
						point[v] = low[v]! + ((high[v]! - low[v]!) * j) / subdivisions;
						this.positions.push(...point);
						// One joint moves the vertex; the other three places are filled, as the
						// format wants four.
						this.joints.push(joint, 0, 0, 0);
					}
				}
				const at = (i: number, j: number) => first + i * (subdivisions + 1) + j;
				for (let i = 0; i < subdivisions; i++) {
					for (let j = 0; j < subdivisions; j++) {
						const [a, b, c, d] = [at(i, j), at(i + 1, j), at(i + 1, j + 1), at(i, j + 1)];
						// Counter-clockwise seen from outside: on the low side the same order
						// would face inwards, so it is reversed.
						this.indices.push(...(side === high ? [a, b, c, a, c, d] : [a, c, b, a, d, c]));
					}
				}
			}
		}
	}
}

/**
 * Numbers in the file are positions in lists, so the order in which nodes, meshes and skins are
 * added matters: the body is node 0, then comes the armature if there is one, then the joints in
 * their own order.
 */
export function makeCharacter(options: CharacterOptions = {}): Uint8Array {
	const { hasArmature = false, hasHelmet, hasSecondSkeleton, subdivisions = 3 } = options;
	const joints = listJoints(options);
	const chunks: Uint8Array[] = [];
	const bufferViews: object[] = [];
	const accessors: object[] = [];
	// Appends the data with a view and an accessor of its own, and returns the accessor's index.
	// It takes the array's whole buffer, so a part of a larger one can't be passed. All that is
	// stored here has a multiple of 4 bytes, so the next piece is aligned without padding.
	const store = (data: Float32Array | Uint32Array | Uint16Array, type: string, more = {}) => {
		const byteOffset = chunks.reduce((sum, { length }) => sum + length, 0);
		chunks.push(new Uint8Array(data.buffer));
		bufferViews.push({ buffer: 0, byteOffset, byteLength: data.byteLength });
		const size = { SCALAR: 1, VEC3: 3, VEC4: 4, MAT4: 16 }[type]!;
		const componentType = data instanceof Float32Array ? 5126 : data instanceof Uint32Array ? 5125 : 5123;
		accessors.push({ bufferView: bufferViews.length - 1, componentType, count: data.length / size, type, ...more });
		return accessors.length - 1;
	};
	const storeMesh = (geometry: Geometry, isSkinned: boolean) => {
		const positions = new Float32Array(geometry.positions);
		// The least or greatest x, y and z, which glTF demands for positions. It starts from the
		// first vertex, so the geometry can't be empty.
		const reach = (pick: (...values: number[]) => number) =>
			[0, 1, 2].map((axis) => positions.reduce((found, value, at) => (at % 3 === axis ? pick(found, value) : found), positions[axis]!));
		const attributes: Record<string, number> = { POSITION: store(positions, "VEC3", { min: reach(Math.min), max: reach(Math.max) }) };
		if (isSkinned) {
			attributes["JOINTS_0"] = store(new Uint16Array(geometry.joints), "VEC4");
			// The full weight lies on the first of the four joints.
			attributes["WEIGHTS_0"] = store(new Float32Array(geometry.joints.map((_, at) => (at % 4 === 0 ? 1 : 0))), "VEC4");
		}
		return { primitives: [{ attributes, indices: store(new Uint32Array(geometry.indices), "SCALAR") }] };
	};

	// An armature in centimetres whose Z looks up: its joints stand at (x, −z, y).
	const toJointSpace = ([x, y, z]: Triple): Triple => (hasArmature ? [x / centimetres, -z / centimetres, y / centimetres] : [x, y, z]);
	// What turns a joint's index into its node's number.
	const firstJoint = hasArmature ? 2 : 1;
	// The second skeleton's skin is put in front of the character's further down, which moves that
	// one to 1.
	const nodes: Record<string, unknown>[] = [{ name: "Body", mesh: 0, skin: hasSecondSkeleton ? 1 : 0 }];
	const childrenOf = (parent: number) => joints.flatMap((joint, index) => (joint.parent === parent ? [index + firstJoint] : []));
	if (hasArmature) {
		const scale = [centimetres, centimetres, centimetres];
		// A quarter turn back around X, which with the scale undoes toJointSpace: (x, −z, y) in
		// centimetres is (x, y, z) in metres again.
		nodes.push({ name: "Armature", rotation: [-Math.SQRT1_2, 0, 0, Math.SQRT1_2], scale, children: childrenOf(-1) });
	}
	const inverseBinds: number[] = [];
	for (const [index, { name, parent, position }] of joints.entries()) {
		// Nodes are placed relative to their parent, so its position is taken off. The topmost
		// joint keeps its own.
		const [own, above] = [toJointSpace(position), parent >= 0 ? toJointSpace(joints[parent]!.position) : [0, 0, 0]];
		nodes.push({ name, translation: own.map((value, axis) => value - above[axis]!), children: childrenOf(index) });
		// From the skin's space, in metres, to that of the joint.
		const axes = hasArmature ? [100, 0, 0, 0, 0, 0, 100, 0, 0, -100, 0, 0] : [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0];
		// A matrix in columns, the last of which moves the joint to the origin. It needs no
		// rotation of the joint's own, since the joints are never turned.
		inverseBinds.push(...axes, ...own.map((value) => -value), 1);
	}
	for (const node of nodes) {
		// glTF doesn't allow empty lists of children.
		if ((node.children as number[] | undefined)?.length === 0) {
			delete node.children;
		}
	}

	const body = new Geometry();
	for (const [index, { position, end, half }] of joints.entries()) {
		// Joints without a box, such as shoulders and the extra root, still move what hangs below
		// them. The index is that in the skin's list of joints, not the node's.
		if (end && half) {
			body.addBox({ position, end, half }, index, subdivisions);
		}
	}
	const meshes = [storeMesh(body, true)];
	// The body, and node 1 in both cases: the armature or the topmost joint.
	const roots = [0, firstJoint + (hasArmature ? -1 : 0)];
	if (hasHelmet) {
		const helmet = new Geometry();
		// The helmet isn't skinned: it hangs under the head's node and is measured in that node's
		// space, so with an armature 0.15 becomes 15.
		const size = hasArmature ? 1 / centimetres : 1;
		helmet.addBox({ position: [0, 0, 0], end: toJointSpace([0, 0.3, 0]), half: 0.15 * size }, 0, subdivisions);
		meshes.push(storeMesh(helmet, false));
		const head = nodes.find(({ name }) => String(name).endsWith("Head"))!;
		// The head has no children until now, so none are lost.
		head.children = [nodes.length];
		nodes.push({ name: "Helmet", mesh: meshes.length - 1 });
	}
	const skins: object[] = [
		{
			name: "Skeleton",
			joints: joints.map((_, index) => index + firstJoint),
			inverseBindMatrices: store(new Float32Array(inverseBinds), "MAT4"),
		},
	];
	if (hasSecondSkeleton) {
		roots.push(nodes.length);
		// This skin takes index 0, which the cloth uses together with the body's mesh. Its only
		// joint is the pole, whose number is the length of the list before it is added.
		skins.unshift({ name: "Flag", joints: [nodes.length] });
		nodes.push({ name: "Pole" }, { name: "Cloth", mesh: 0, skin: 0 });
		roots.push(nodes.length - 1);
	}
	const byteLength = chunks.reduce((sum, { length }) => sum + length, 0);
	const document = {
		asset: { version: "2.0" },
		scene: 0,
		scenes: [{ nodes: roots }],
		nodes,
		meshes,
		skins,
		accessors,
		bufferViews,
		buffers: [{ byteLength }],
	};
	return toGlb(document, chunks);
}

function toGlb(document: object, chunks: Uint8Array[]): Uint8Array {
	const pad = (data: Uint8Array, filler: number) => Buffer.concat([data, Buffer.alloc((4 - (data.length % 4)) % 4, filler)]);
	const text = pad(Buffer.from(JSON.stringify(document)), 0x20);
	const binary = pad(Buffer.concat(chunks), 0);
	const numbers = (...values: number[]) => Buffer.from(new Uint32Array(values).buffer);
	// 12 bytes of header, and 8 before each of the two chunks. The lengths are those after
	// padding.
	const length = 12 + 8 + text.length + 8 + binary.length;
	return Buffer.concat([numbers(0x46546c67, 2, length, text.length, 0x4e4f534a), text, numbers(binary.length, 0x004e4942), binary]);
}
