// What stands in the scenes of the drawing benches: the same things for the WebGL library and for our engine. Each part
// fills a scene and gives a function that moves what moves, before every frame.
import {
	Animation,
	AnimationGroup,
	Bone,
	CascadedShadowGenerator,
	Matrix,
	Mesh,
	MeshBuilder,
	PBRMaterial,
	PointLight,
	Quaternion,
	RawTexture,
	ShadowGenerator,
	Skeleton,
	Sprite,
	SpriteManager,
	Vector3,
	VertexData,
} from "korvale";
import * as three from "three";
import { planLevel } from "../level.mjs";

function makePlaces(count) {
	// The side of the smallest cube that holds all places, 3 units apart and set around the
	// origin. With 1,000 places the side is 10, and index 123 becomes column 3, row 2, layer 1,
	// which lies at (-6, -9, -12).
	const side = Math.ceil(Math.cbrt(count));
	const place = (index) => [index % side, Math.floor(index / side) % side, Math.floor(index / side / side)];
	return Array.from({ length: count }, (_, index) => place(index).map((value) => (value - side / 2) * 3));
}

/** Sizes that no two boxes share. */
const sizeOf = (index) => ({ width: 1 + (index % 50) / 50, height: 1 + Math.floor(index / 50) / 50, depth: 1 });

function makePixels(index) {
	const pixels = new Uint8Array(16 * 16 * 4).fill(255);
	// Steps from pixel to pixel and changes only red; the other channels stay at 255, so the
	// picture is opaque. Pixel 1 of texture 2 gets 4 * 7 + 2 * 40 = 108.
	for (let at = 0; at < pixels.length; at += 4) {
		pixels[at] = (at * 7 + index * 40) % 256;
	}
	return pixels;
}

/** Boxes, by turns in all materials. `separate`: each has a geometry of its own. `textured`: the number of materials with a texture. */
function boxes({ materials: materialCount, separate = false, textured = 0, alpha = 1, moving = () => 1 }) {
	// Red tells the materials apart: number 5 of 20 gets 0.25. It stays below 1.
	const colorOf = (index) => [index / materialCount, 0.5, 0.5];
	return {
		// Builds the same boxes as `ours` below, in the same order and places. A change to one of
		// the two belongs in the other as well, or the comparison loses its meaning.
		reference(scene, count) {
			const common = new three.BoxGeometry(1, 1, 1);
			const materials = Array.from({ length: materialCount }, (_, index) => {
				const material = new three.MeshStandardMaterial({
					color: new three.Color(...colorOf(index)),
					transparent: alpha < 1,
					opacity: alpha,
				});
				// Only the first materials get a texture. With 50 of 200, these are boxes 0 to 49,
				// then 200 to 249 and so on.
				if (index < textured) {
					material.map = new three.DataTexture(makePixels(index), 16, 16);
					// The library uploads a data texture only once it is marked like this.
					material.map.needsUpdate = true;
				}
				return material;
			});
			const made = makePlaces(count).map(([x, y, z], index) => {
				const { width, height, depth } = sizeOf(index);
				const box = new three.Mesh(separate ? new three.BoxGeometry(width, height, depth) : common, materials[index % materialCount]);
				box.position.set(x, y, z);
				scene.add(box);
				return box;
			});
			// Moves as many boxes as `moving` says for this count: one by default, or 100 of
			// 10,000 for the plain boxes.
			return (frame) => move(made, frame, moving(count));
		},
		ours(scene, count) {
			const materials = Array.from({ length: materialCount }, (_, index) => {
				const material = new PBRMaterial(`${index}`, scene);
				// The library's standard material isn't metallic by default, so ours is set to the
				// same.
				material.metallic = 0;
				material.albedoColor.set(...colorOf(index));
				material.alpha = alpha;
				if (index < textured) {
					material.albedoTexture = new RawTexture(makePixels(index), 16, 16, scene);
				}
				return material;
			});
			const made = makePlaces(count).map(([x, y, z], index) => {
				const box = MeshBuilder.CreateBox(`${index}`, separate ? sizeOf(index) : { size: 1 }, scene);
				box.material = materials[index % materialCount];
				box.position.set(x, y, z);
				return box;
			});
			return (frame) => move(made, frame, moving(count));
		},
	};
}

function move(made, frame, moving) {
	// Spreads the moving things evenly over the list: with 100 of 10,000, every hundredth moves,
	// from 0 to 9,900. `moving` mustn't exceed the length, or the stride becomes 0 and the first
	// is moved again and again.
	for (let index = 0; index < moving; index++) {
		made[index * Math.floor(made.length / moving)].position.y += Math.sin(frame);
	}
}

const boneCount = 40;
/**
 * In seconds; `ours` multiplies them by 60 to get the frames 0, 30 and 60.
 */
const keyTimes = [0, 0.5, 1];
/**
 * One angle in radians for each key time. The last equals the first, so the loop closes without a
 * jump.
 */
const turns = [0, 0.1, 0];

/** A snake of as many joints as there are bones; each ring of its skin hangs on one. */
function makeSnake() {
	const positions = [];
	const normals = [];
	const bones = [];
	const weights = [];
	const indices = [];
	// One ring more than there are bones, since a bone has an end too: 41 rings of 8 points. Rings
	// are 0.1 apart, like the joints, so each ring up to the last bone sits on its own joint.
	for (let ring = 0; ring <= boneCount; ring++) {
		for (let side = 0; side < 8; side++) {
			const angle = (side / 8) * Math.PI * 2;
			positions.push(Math.cos(angle) * 0.3, ring * 0.1, Math.sin(angle) * 0.3);
			normals.push(Math.cos(angle), 0, Math.sin(angle));
			// A point has room for four bones but uses one, with the full weight. The top ring has
			// no bone of its own and hangs on the last, number 39.
			bones.push(Math.min(ring, boneCount - 1), 0, 0, 0);
			weights.push(1, 0, 0, 0);
			if (ring < boneCount) {
				// Two triangles join this side to the ring above, which is why the top ring makes
				// none. The remainder closes the ring: side 7 is joined to side 0.
				const [a, b] = [ring * 8 + side, ring * 8 + ((side + 1) % 8)];
				indices.push(a, b, a + 8, b, b + 8, a + 8);
			}
		}
	}
	return { positions, normals, bones, weights, indices };
}

/** Each has its own skeleton, and an animation that turns all of its bones. */
const characters = {
	reference(scene, count) {
		const { positions, normals, bones: joints, weights, indices } = makeSnake();
		// Geometry and material are shared by all characters; bones, skeleton and mixer are made
		// for each.
		const geometry = new three.BufferGeometry();
		geometry.setAttribute("position", new three.Float32BufferAttribute(positions, 3));
		geometry.setAttribute("normal", new three.Float32BufferAttribute(normals, 3));
		geometry.setAttribute("skinIndex", new three.Uint16BufferAttribute(joints, 4));
		geometry.setAttribute("skinWeight", new three.Float32BufferAttribute(weights, 4));
		geometry.setIndex(indices);
		const material = new three.MeshStandardMaterial();
		const mixers = makePlaces(count).map(([x, y, z]) => {
			const mesh = new three.SkinnedMesh(geometry, material);
			const bones = Array.from({ length: boneCount }, (_, index) => Object.assign(new three.Bone(), { name: `bone${index}` }));
			for (const [index, bone] of bones.entries()) {
				bone.position.y = index === 0 ? 0 : 0.1;
				// Each bone hangs on the one before it. The first finds none at index -1 and hangs
				// on the mesh.
				(bones[index - 1] ?? mesh).add(bone);
			}
			mesh.position.set(x, y, z);
			scene.add(mesh);
			// The skeleton takes its rest pose from the world matrices of the bones, so these must
			// be up to date before it is made. Otherwise the skin would be bound to bones that all
			// seem to lie at the origin.
			mesh.updateMatrixWorld(true);
			mesh.bind(new three.Skeleton(bones));
			const values = turns.flatMap((angle) => new three.Quaternion().setFromAxisAngle(new three.Vector3(0, 0, 1), angle).toArray());
			// The mixer finds a bone by its name below its own mesh, so the same names can recur
			// in every character.
			const tracks = bones.map(({ name }) => new three.QuaternionKeyframeTrack(`${name}.quaternion`, keyTimes, values));
			const mixer = new three.AnimationMixer(mesh);
			// A length of -1 lets the library take it from the tracks, here 1 second.
			mixer.clipAction(new three.AnimationClip("sway", -1, tracks)).play();
			return mixer;
		});
		return () => {
			for (const mixer of mixers) {
				mixer.update(1 / 60);
			}
		};
	},
	ours(scene, count) {
		const { positions, normals, bones: joints, weights, indices } = makeSnake();
		const material = new PBRMaterial("skin", scene);
		material.metallic = 0;
		const first = new Mesh("0", scene);
		const data = new VertexData();
		Object.assign(data, { positions, normals, matricesIndices: joints, matricesWeights: weights, indices });
		data.applyToMesh(first);
		for (const [index, [x, y, z]] of makePlaces(count).entries()) {
			// Only the first mesh is given vertex data; the others are cloned from it, after the
			// data is in place.
			const mesh = index === 0 ? first : first.clone(`${index}`);
			mesh.material = material;
			mesh.position.set(x, y, z);
			mesh.skeleton = new Skeleton("bones", `bones${index}`, scene);
			const group = new AnimationGroup("sway", scene);
			let parent = null;
			for (let joint = 0; joint < boneCount; joint++) {
				// The bone just made becomes the parent of the next. The first has none and stands
				// at the origin, the others 0.1 above their parent.
				parent = new Bone(`bone${joint}`, mesh.skeleton, parent, Matrix.Translation(0, joint === 0 ? 0 : 0.1, 0));
				const sway = new Animation("sway", "rotationQuaternion", 60, Animation.ANIMATIONTYPE_QUATERNION);
				sway.setKeys(keyTimes.map((time, at) => ({ frame: time * 60, value: Quaternion.FromEulerAngles(0, 0, turns[at]) })));
				group.addTargetedAnimation(sway, parent);
			}
			group.start(true);
		}
		// Nothing is left to do for a frame: the groups were started as loops above, whereas the
		// library's mixers have to be advanced by hand.
		return () => {};
	},
};

/** One mesh of so many triangles. */
const landscape = {
	reference(scene, count) {
		// Each square of the grid has two triangles: 500,000 of them need 250,000 squares, so a
		// side of 500. Other counts are rounded down to a whole side.
		const side = Math.floor(Math.sqrt(count / 2));
		const mesh = new three.Mesh(new three.PlaneGeometry(50, 50, side, side), new three.MeshStandardMaterial());
		scene.add(mesh);
		return (frame) => move([mesh], frame, 1);
	},
	ours(scene, count) {
		const side = Math.floor(Math.sqrt(count / 2));
		const mesh = MeshBuilder.CreateGround("land", { width: 50, height: 50, subdivisions: side }, scene);
		// The library's plane stands upright, while the ground lies flat, so a quarter turn brings
		// it into the same position.
		mesh.rotation.x = -Math.PI / 2;
		mesh.material = new PBRMaterial("land", scene);
		mesh.material.metallic = 0;
		return (frame) => move([mesh], frame, 1);
	},
};

/** Small images that face the camera, all of them moving. Those of the library are updated in each frame. */
const sprites = {
	reference(scene, count) {
		const map = new three.DataTexture(makePixels(0), 16, 16);
		map.needsUpdate = true;
		const squares = new three.InstancedMesh(new three.PlaneGeometry(1, 1), new three.MeshBasicMaterial({ map, transparent: true }), count);
		// The squares are moved by writing to their matrices directly, so the library isn't to
		// cull them by bounds that don't follow.
		squares.frustumCulled = false;
		scene.add(squares);
		const places = makePlaces(count);
		const { array } = squares.instanceMatrix;
		return (frame) => {
			const way = Math.sin(frame);
			for (let index = 0; index < count; index++) {
				const [x, y, z] = places[index];
				// Each square has a matrix of 16 numbers, column by column, so its position is at
				// 12 to 14. The rest is written as the identity.
				const at = index * 16;
				array[at] = array[at + 5] = array[at + 10] = array[at + 15] = 1;
				array[at + 1] = array[at + 2] = array[at + 3] = array[at + 4] = array[at + 6] = array[at + 7] = 0;
				array[at + 8] = array[at + 9] = array[at + 11] = 0;
				array[at + 12] = x;
				array[at + 13] = y + way;
				array[at + 14] = z;
			}
			// Without this mark the new matrices would stay in memory and never reach the graphics
			// card.
			squares.instanceMatrix.needsUpdate = true;
		};
	},
	ours(scene, count) {
		const manager = new SpriteManager("flock", null, count, { width: 16, height: 16 }, scene);
		// The manager is made without an image address, for its texture comes from the same
		// computed pixels as the library's.
		manager.texture = new RawTexture(makePixels(0), 16, 16, scene);
		const made = makePlaces(count).map(([x, y, z], index) => {
			const sprite = new Sprite(`${index}`, manager);
			sprite.position.set(x, y, z);
			return sprite;
		});
		return (frame) => move(made, frame, count);
	},
};

/** Everything stands still but one crate. `count`: its lamps. */
const level = {
	reference(scene, count) {
		const { boxes, crates, lamps } = planLevel(4);
		const material = new three.MeshStandardMaterial();
		// The crates come first because `move` with a single moving thing takes the first of the
		// list; the walls and floors must stay still. `ours` keeps the same order.
		const made = [...crates, ...boxes].map(({ size, place }) => {
			const box = new three.Mesh(new three.BoxGeometry(1, 1, 1), material);
			box.scale.set(...size);
			box.position.set(...place);
			scene.add(box);
			return box;
		});
		// The count is an upper bound: a plan with fewer lamps gives just those.
		for (const place of lamps.slice(0, count)) {
			const lamp = new three.PointLight(0xffffff, 100, 60);
			lamp.position.set(...place);
			scene.add(lamp);
		}
		return (frame) => move(made, frame, 1);
	},
	ours(scene, count) {
		const { boxes, crates, lamps } = planLevel(4);
		const material = new PBRMaterial("plaster", scene);
		material.metallic = 0;
		const made = [...crates, ...boxes].map(({ size: [width, height, depth], place }) => {
			const box = MeshBuilder.CreateBox("box", { width, height, depth }, scene);
			box.material = material;
			box.position.set(...place);
			return box;
		});
		for (const place of lamps.slice(0, count)) {
			new PointLight("lamp", new Vector3(...place), scene).range = 60;
		}
		return (frame) => move(made, frame, 1);
	},
};

/** A forest of 2 km in the sun, and a street through it with lamps, on which a car drives ahead of the camera. `count`: its trees. */
const world = {
	ours(scene, count) {
		// Expects a scene that already has a camera, and a light named "sun" for the cascades.
		const [camera] = scene.cameras;
		Object.assign(camera, { minZ: 0.05, maxZ: 3000 });
		const cascades = new CascadedShadowGenerator(512, scene.getLightByName("sun"));
		cascades.getShadowMap().renderList = null;
		const ground = MeshBuilder.CreateGround("ground", { width: 2000, height: 2000 }, scene);
		const street = MeshBuilder.CreateGround("street", { width: 8, height: 2000 }, scene);
		// Raised a little above the ground, as two surfaces at the same height would flicker
		// through each other.
		street.position.y = 0.01;
		ground.receiveShadows = street.receiveShadows = true;
		const tree = MeshBuilder.CreateSphere("tree", { diameterX: 4, diameterY: 8, diameterZ: 4, segments: 10 }, scene);
		// The trees stand in a square grid over the whole ground: 5,000 of them give a side of 71
		// and a distance of about 28. Their middle is at height 4, half of their 8, so they touch
		// the ground.
		const side = Math.ceil(Math.sqrt(count));
		for (let index = 0; index < count; index++) {
			// The first tree is the mesh itself, and the others are instances of it.
			const one = index === 0 ? tree : tree.createInstance(`${index}`);
			const [column, row] = [index % side, Math.floor(index / side)];
			one.position.set((((column + 0.5) / side) * 2 - 1) * 1000, 4, ((row / side) * 2 - 1) * 1000);
		}
		// Four lamps stand beside the street, at 0, 30, 60 and 90 along it. With a range of 20,
		// the light of neighbours overlaps.
		for (let index = 0; index < 4; index++) {
			const lamp = new PointLight("lamp", new Vector3(5, 5, index * 30), scene);
			lamp.range = 20;
			new ShadowGenerator(256, lamp).getShadowMap().renderList = null;
		}
		const car = MeshBuilder.CreateBox("car", { width: 2, height: 1.5, depth: 4 }, scene);
		return (frame) => {
			// Places follow from the frame number alone, one unit further per frame, with the car
			// 15 ahead. The same number thus gives the same view in each run.
			camera.position.set(0, 2, frame);
			car.position.set(0, 1, frame + 15);
		};
	},
};

/**
 * The keys are the names by which the benches ask for a crowd, so renaming one breaks its figure.
 * The entries have `reference` and `ours`, except for the world, which has only the latter.
 */
export const crowds = {
	boxes: boxes({ materials: 20, moving: (count) => count / 100 }),
	"different boxes": boxes({ materials: 200, separate: true }),
	"different boxes with textures": boxes({ materials: 200, separate: true, textured: 50 }),
	"see-through boxes": boxes({ materials: 20, alpha: 0.5 }),
	characters,
	landscape,
	level,
	sprites,
	world,
	model: boxes({ materials: 30, separate: true, textured: 10 }),
};
