/*
 * Exports scenes with the real serializer, loads them again without a browser, and checks what
 * arrives: physics, lights, sounds, textures, particles, GUIs and the scripts with their values.
 * `exportScene` writes a level into a map of files, `FileReading.read` serves that map to the
 * loader, and `play` loads it into a new scene, so a test exports before it plays. Tests edit the
 * exported JSON where they need records that the plain scene doesn't produce. The last tests are
 * about what players are told when something fails.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import {
	Animation,
	ClusteredLightContainer,
	FileReading,
	FreeCamera,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	NodeParticleSystemSet,
	NullEngine,
	ParticleSystem,
	PhysicsAggregate,
	PhysicsMotionType,
	PhysicsShapeType,
	PointLight,
	Scene,
	SceneSerializer,
	Sound,
	SoundState,
	StandardMaterial,
	Texture,
	TransformNode,
	Vector3,
} from "korvale";
import { AdvancedDynamicTexture } from "korvale-gui";
import sharp from "sharp";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { scriptsDictionary } from "../scripts/run-scripts.ts";
import { visibleAsAsset, visibleAsEntity, visibleAsKeyMap, visibleAsNumber, visibleAsVector3 } from "../scripts/visible-in-inspector.ts";
import { getPlacedSound } from "../sounds.ts";
import { CanvasNotice } from "./canvas-notice.ts";
import { describeFailure } from "./game-page.ts";
import { loadScene } from "./load-scene.ts";
import { openScene } from "./show-scene.ts";
import "./script/preload/plugins/navmesh.ts";
import { serializePhysicsAggregate } from "../physics/aggregate-record.ts";

/**
 * The keys are whole addresses such as "/game/level.korvale", just as the loader asks for them.
 */
const files = new Map<string, string>();

beforeEach(() => {
	files.clear();
	FileReading.read = async (url) => {
		const text = files.get(url);
		// An empty text would still be a file; only a name that isn't in the map counts as
		// missing.
		if (text === undefined) {
			throw new Error("there is no such file");
		}
		return new TextEncoder().encode(text).buffer;
	};
	// Vitest runs the returned function after the test, so no later reader gets these files.
	return () => {
		FileReading.read = null;
	};
});

/** A scene as the editor exports it: a box above a ground, with whatever else a test puts in. */
async function exportScene(fill: (scene: Scene) => void = () => {}) {
	const scene = new Scene(new NullEngine());
	new FreeCamera("camera", new Vector3(0, 100, -500), scene);
	const ground = MeshBuilder.CreateGround("ground", { width: 1000, height: 1000 }, scene);
	const box = MeshBuilder.CreateBox("box", { size: 100 }, scene);
	box.position.y = 300;
	// The mass of 0 makes the ground static, while the box can fall. The aggregates go into the
	// metadata as records, from which loading has to build the bodies again.
	for (const [mesh, mass] of [
		[ground, 0],
		[box, 1],
	] as const) {
		mesh.metadata = { physicsAggregate: serializePhysicsAggregate(new PhysicsAggregate(mesh, PhysicsShapeType.BOX, { mass })) };
	}
	scene.metadata = { physicsGravity: [0, -981, 0] };
	// This runs after the defaults are set and before the scene is serialized, so a test can add
	// to the metadata or replace it. Whoever replaces the metadata of the box or the ground loses
	// its physics record.
	fill(scene);
	// The name is the same each time: a second export in a test replaces the first.
	files.set("/game/level.korvale", JSON.stringify(await SceneSerializer.SerializeAsync(scene)));
	scene.dispose();
}

async function play(scriptsMap: Record<string, unknown> = {}) {
	const scene = new Scene(new NullEngine());
	onTestFinished(() => scene.dispose()); // there is room for some twenty physics worlds
	const progress: number[] = [];
	await loadScene("/game/", "level.korvale", scene, scriptsMap, { onProgress: (fraction) => progress.push(fraction) });
	return { scene, progress };
}

function runFrames(scene: Scene, count: number) {
	// With a constant time for each frame, the result doesn't depend on the speed of the machine.
	scene.useConstantAnimationDeltaTime = true;
	for (let frame = 0; frame < count; frame++) {
		scene.render();
	}
}

test("a box falls onto the ground, and the progress ends at 1", async () => {
	await exportScene();
	const { scene, progress } = await play();
	expect(scene.activeCamera?.name).toBe("camera");
	runFrames(scene, 120);
	// The box has edges of 100, so its centre comes to rest 50 above the ground, after starting at
	// 300. No decimal digits means a tolerance of half a unit.
	expect(scene.getMeshByName("box")!.position.y).toBeCloseTo(50, 0);
	expect(scene.getMeshByName("ground")!.physicsBody!.getMotionType()).toBe(PhysicsMotionType.STATIC);
	expect(progress.at(-1)).toBe(1);
	// A sorted copy equals the list only if the progress never went back.
	expect(progress).toEqual(progress.toSorted((a, b) => a - b));
});

test("the progress goes on with each mesh whose file has come", async () => {
	await exportScene((scene) => {
		for (const name of ["wall", "roof"]) {
			MeshBuilder.CreateBox(name, {}, scene);
		}
	});
	const record = JSON.parse(files.get("/game/level.korvale")!);
	// `fill` adds the wall and the roof after the ground and the box, so theirs are the last two
	// records. The name of a file for later turns each into a mesh whose geometry comes
	// separately.
	for (const mesh of record.meshes.slice(-2)) {
		Object.assign(mesh, { delayLoadingFile: `${mesh.name}.bin`, _binaryInfo: {} });
	}
	files.set("/game/level.korvale", JSON.stringify(record));
	const arrive = new Map<string, () => void>();
	const { read } = FileReading;
	// These reads stay open until the test calls the stored function, which makes the moments
	// between two arrivals visible. Other files are still read from the map.
	FileReading.read = (url) =>
		url.endsWith(".bin") ? new Promise((resolve) => arrive.set(url, () => resolve(new ArrayBuffer(0)))) : read!(url);
	const onProgress = vi.fn();
	const loading = loadScene("/game/", "level.korvale", new Scene(new NullEngine()), {}, { onProgress });
	// With both files outstanding the progress must stand at 0.6, with the wall there at 0.8, and
	// 1 is reached only after the roof. Waiting for the value first also makes sure that loading
	// has come far enough.
	for (const [file, progress] of Object.entries({ wall: 0.6, roof: 0.8 })) {
		await vi.waitFor(() => expect(onProgress).toHaveBeenLastCalledWith(expect.closeTo(progress)));
		arrive.get(`/game/${file}.bin`)!();
	}
	await loading;
	expect(onProgress).toHaveBeenLastCalledWith(1);
});

test("a game's time begins when its first frame is seen", async () => {
	await exportScene((scene) => {
		scene.getMeshByName("ground")!.metadata!.scripts = [{ key: "count.ts", enabled: true }];
	});
	const engine = new NullEngine();
	// The test sets by hand what the waiting for the first picture reads: the count of frames,
	// whether the renderer is behind and whether its frame is whole.
	const renderer = { frameCount: 0, isBehind: true, isWhole: true, forgetScene() {}, render() {} };
	engine.renderer = renderer as unknown as typeof engine.renderer;
	const onUpdate = vi.fn();
	const scene = new Scene(engine);
	await loadScene("/game/", "level.korvale", scene, { "count.ts": { onUpdate } });
	const run = (frames: number) => {
		for (let frame = 0; frame < frames; frame++) {
			// The scene holds its time back only if it is rendered inside a frame of the engine.
			// `runFrames` renders without one, so scenes there go on at once.
			engine.beginFrame();
			scene.render();
			engine.endFrame();
		}
		return [onUpdate.mock.calls.length, scene.getMeshByName("box")!.position.y];
	};
	// Its first moment.
	expect(run(10)).toEqual([1, expect.closeTo(300, 0)]);
	Object.assign(renderer, { frameCount: 1, isBehind: false });
	// The frame that follows would count the time that the first frame took.
	expect(run(2)[0]).toBe(1);
	// The picture counts as seen at the end of the first of the two frames before, and the second
	// one's end releases the time. Three more updates then make 4.
	expect(run(3)[0]).toBe(4);
	scene.dispose();
});

test("clustered lights, colliders and static groups come back as they were meant", async () => {
	await exportScene((scene) => {
		const lamp = new PointLight("lamp", Vector3.Zero(), scene);
		// No light has the id "kept out". It must be dropped from the container without harm to
		// the lamp.
		scene.metadata!.clusteredLight = { lights: [lamp.id, "kept out"], horizontalTiles: 8, verticalTiles: 8, depthSlices: 4, maxRange: 900 };
		const group = new TransformNode("group", scene);
		group.metadata = { isStaticGroup: true };
		new TransformNode("stone", scene).parent = group;
		const gate = MeshBuilder.CreateBox("gate", {}, scene);
		gate.checkCollisions = true;
		const collider = MeshBuilder.CreateBox("collider", {}, scene);
		collider.metadata = { isCollisionMesh: true };
		collider.parent = gate;
		const target = MorphTarget.FromMesh(gate, "wide", 1);
		// The box reaches from -0.5 to 0.5, its target with full influence from -5 to 5. The
		// bounds checked at the end must be those of the morphed shape.
		target.positions = target.positions!.map((value) => value * 10);
		gate.morphTargetManager = new MorphTargetManager(scene);
		gate.morphTargetManager.addTarget(target);
	});
	const { scene } = await play();
	const container = scene.lights.find((light) => light instanceof ClusteredLightContainer)!;
	expect(container.lights.map(({ name }) => name)).toEqual(["lamp"]);
	expect(container).toMatchObject({ horizontalTiles: 8, depthSlices: 4, maxRange: 900 });
	// Nothing marks the stone itself; it is frozen because its parent is a static group.
	expect(scene.getTransformNodeByName("stone")!.isWorldMatrixFrozen).toBe(true);
	// A collision mesh isn't drawn but still stops what runs into it.
	expect(scene.getMeshByName("collider")).toMatchObject({ isVisible: false, checkCollisions: true });
	const gate = scene.getMeshByName("gate")!;
	expect(gate).toMatchObject({ isPickable: true, checkCollisions: true });
	expect(gate.getBoundingInfo().boundingBox.maximum.x).toBe(5);
});

test("the sky and the billboards of a static group still follow the camera", async () => {
	await exportScene((scene) => {
		const group = new TransformNode("group", scene);
		group.metadata = { isStaticGroup: true };
		const [sky, tree] = ["sky", "tree"].map((name) => MeshBuilder.CreateBox(name, {}, scene));
		sky!.infiniteDistance = true;
		tree!.billboardMode = 2;
		// Both are children of the static group, where a frozen world matrix would keep them from
		// following the camera.
		sky!.parent = tree!.parent = group;
	});
	const { scene } = await play();
	const camera = scene.activeCamera as FreeCamera;
	const [sky, tree] = ["sky", "tree"].map((name) => scene.getMeshByName(name)!);
	const before = tree!.forward;
	camera.position.x = 5000;
	camera.rotation.y = 1;
	scene.render();
	// The sky must have moved as far as the camera, to 5000, and the tree must have turned clearly
	// after the camera did.
	expect([sky!.getAbsolutePosition().x, Vector3.Distance(tree!.forward, before) > 0.5]).toEqual([5000, true]);
});

test("sounds are there for scripts, end with their node, and a missing one costs only itself", async () => {
	files.set("/game/assets/creak.wav", "RIFF");
	await exportScene((scene) => {
		// The three nodes stand for three cases: a sound whose file exists, one whose file is
		// missing, and one that has no file chosen. The last must not be reported as an error.
		for (const [id, soundRelativePath] of Object.entries({ door: "assets/creak.wav", gate: "assets/gone.wav", wall: null })) {
			const node = new TransformNode(id, scene);
			node.id = id;
			node.position.x = 70;
			const record = { ...node.serialize(), type: "SoundNode", isSoundNode: true, soundRelativePath, volume: 0.5, maxDistance: 300 };
			// A transform node doesn't write the fields of a sound, so its serializer is replaced
			// by one that returns the extended record.
			node.serialize = () => record;
		}
		const value = { type: "entity", value: "door" };
		// `creak` and `door` hold the same id. What the script gets for it, the sound or the node,
		// is decided by the kind given to `visibleAsEntity` below.
		const values = { creak: value, door: value, gone: { type: "entity", value: "gate" } };
		scene.metadata!.scripts = [{ key: "creak.ts", enabled: true, values }];
	});
	const said = vi.spyOn(console, "error").mockImplementation(() => {});
	const seen: Record<string, unknown>[] = [];
	class Creak {
		constructor() {
			// The instance is kept and looked at after loading, since its values are filled in
			// from outside the constructor.
			seen.push(this as never);
		}
	}
	visibleAsEntity("sound")(Creak.prototype, "creak");
	visibleAsEntity("sound")(Creak.prototype, "gone");
	visibleAsEntity("node")(Creak.prototype, "door");
	const { scene } = await play({ "creak.ts": { default: Creak } });
	const [{ creak, door, gone }] = seen as [{ creak: Sound; door: TransformNode; gone: null }];
	expect(creak).toBeInstanceOf(Sound);
	expect(creak).toMatchObject({ volume: 0.5, spatial: { maxDistance: 300 } });
	expect(door).toBe(scene.getTransformNodeById("door"));
	expect(getPlacedSound(door)).toBe(creak);
	expect(gone).toBeNull();
	// Comparing the whole list of calls shows two things: the missing file is named, and nothing
	// else was reported.
	expect(said.mock.calls).toEqual([[expect.stringMatching(/sound of "gate" can't be loaded.*gone\.wav/)]]);
	said.mockRestore();
	creak.play({ loop: true });
	for (const [property, read] of Object.entries({ volume: () => creak.volume, maxDistance: () => creak.spatial!.maxDistance })) {
		const track = new Animation(property, property, 60, Animation.ANIMATIONTYPE_FLOAT);
		track.setKeys([
			{ frame: 0, value: 0 },
			{ frame: 60, value: 1 },
		]);
		// The animation runs on the node, yet the sound has to follow it. A quarter of the way
		// from 0 to 1, at frame 15 of 60, both properties read 0.25.
		scene.beginDirectAnimation(door, [track], 0, 60).goToFrame(15);
		expect(read()).toBe(0.25);
	}
	door.dispose();
	expect(creak.state).toBe(SoundState.Stopped);
	// This sound belongs to no node, so the scene's end has to stop it.
	const music = await Sound.CreateAsync("music", "/game/assets/creak.wav", scene);
	music.play({ loop: true });
	scene.dispose();
	expect(music.state).toBe(SoundState.Stopped);
});

// Each row gives the quality, a pattern for the files that are missing, and the requests expected
// in their order. From a base size of 64, medium asks for 32 and low for 16. A compressed file is
// tried first, then the smaller picture, and at last the original. The leaf, a webp, is asked for
// in its smaller size without a compressed form.
test.each([
	["high", /^$/, ["wood.png"]],
	["medium", /ktx/, ["wood_32_32-dxt.ktx", "wood_32_32.png"]],
	["low", /ktx|_16/, ["wood_16_16-dxt.ktx", "wood_16_16.png", "wood.png"]],
	["low", /^$/, ["wood_16_16-dxt.ktx", "wood_16_16-dxt.ktx", "wood.png"]], // its content is damaged
	["medium", /^$/, ["wood_32_32-dxt.ktx", "leaf_32_32.webp", "wood_32_32-dxt.ktx", "wood.png"], "assets/leaf.webp"],
] as const)("of %s quality, without %s: asks for %j", async (quality, missing, expected, first?: string) => {
	await exportScene((scene) => {
		if (first) {
			const leaf = new StandardMaterial("leaf", scene);
			leaf.diffuseTexture = new Texture(first, scene);
			leaf.diffuseTexture.metadata = { baseSize: { width: 64, height: 64 } };
		}
		const wood = new StandardMaterial("wood", scene);
		wood.diffuseTexture = new Texture("assets/wood.png", scene);
		wood.diffuseTexture.metadata = { baseSize: { width: 64, height: 64 } };
	});
	const image = await sharp({ create: { width: 4, height: 4, channels: 3, background: "red" } })
		.png()
		.toBuffer();
	const asked: string[] = [];
	const { read } = FileReading;
	FileReading.read = async (url) => {
		const name = url.replace("/game/assets/", "");
		// The name is unchanged if the address isn't one of an asset, so the level itself comes
		// from the map and isn't counted.
		if (name === url) {
			return read!(url);
		}
		asked.push(name);
		if (missing.test(name)) {
			throw new Error("there is no such file");
		}
		// Pictures are real PNG data, while a compressed file consists of just four bytes and
		// can't be used as a texture.
		return name.endsWith(".ktx") ? new Uint8Array([0xab, 0x4b, 0x54, 0x58]).buffer : new Uint8Array(image).buffer;
	};
	const scene = new Scene(new NullEngine());
	// The engine is made to support one compressed format. Its ending is what appears in the names
	// that the loader asks for.
	vi.spyOn(scene.getEngine(), "getCaps").mockReturnValue({ maxTextureSize: 4096, textureFormats: ["-dxt.ktx"] });
	await loadScene("/game/", "level.korvale", scene, {}, { quality });
	expect(asked).toEqual(expected);
	const texture = (scene.getMaterialByName("wood") as StandardMaterial).diffuseTexture!;
	// Whichever file was used in the end, the texture keeps its original name, and failed attempts
	// before it leave no error behind.
	expect(texture.name).toBe("assets/wood.png");
	expect(texture.loadingError).toBe(false);
});

test("particles fly and GUIs lie over the view", async () => {
	await exportScene((scene) => {
		const smoke = new ParticleSystem("smoke", 50, scene);
		smoke.emitter = scene.getMeshByName("box");
		smoke.emitRate = 100;
	});
	const record = JSON.parse(files.get("/game/level.korvale")!);
	const control = { className: "Container", name: "health" };
	// The damaged GUI comes first, so the second one shows that loading goes on after the error.
	record.guis = [
		{ name: "Damaged", uniqueId: 4, content: { root: { className: "Nothing" } } },
		{ name: "Status", uniqueId: 5, content: { root: { className: "Container", name: "root", children: [control] } } },
	];
	files.set("/game/level.korvale", JSON.stringify(record));
	const said = vi.spyOn(console, "error").mockImplementation(() => {});
	const { scene } = await play();
	expect(said.mock.calls.join()).toContain('The GUI "Damaged" can\'t be shown');
	said.mockRestore();
	const guis = scene.textures.filter((texture) => texture instanceof AdvancedDynamicTexture);
	expect(guis.map(({ name, root }) => [name, root.children.map((child) => child.name)])).toEqual([["Status", ["health"]]]);
	runFrames(scene, 30);
	const [smoke] = scene.particleSystems as ParticleSystem[];
	expect(smoke!.emitter).toBe(scene.getMeshByName("box"));
	expect(smoke!.getActiveCount()).toBeGreaterThan(10);
});

test("scripts get live values before they start, and run until their object ends", async () => {
	files.set("/game/assets/weapon.json", '{"damage":3}');
	const fire = new NodeParticleSystemSet("fire");
	fire.setToDefault();
	files.set("/game/assets/fire.npss", JSON.stringify(fire.serialize()));
	const values = {
		speed: { type: "number", value: 2 },
		direction: { type: "vector3", value: [0, 1, 0] },
		key: { type: "keymap", value: 87 },
		target: { type: "entity", value: "the-ground" },
		weapon: { type: "asset", value: "assets/weapon.json" },
		effect: { type: "asset", value: "assets/fire.npss" },
		nothing: { type: "entity", value: null },
	};
	await exportScene((scene) => {
		// The id differs from the name, so the script's `target` can only be found by its id.
		scene.getMeshByName("ground")!.id = "the-ground";
		// Beside the script that runs, the list has one that is switched off and one that isn't in
		// the map. Neither may keep the others from running.
		scene.getMeshByName("box")!.metadata!.scripts = [
			{ key: "spin.ts", enabled: true, values },
			{ key: "off.ts", enabled: false },
			{ key: "gone.ts", enabled: true },
			{ key: "functions.ts", enabled: true },
		];
		scene.metadata!.scripts = [{ key: "functions.ts", enabled: true }];
	});
	const log: string[] = [];
	class Spin {
		speed = 0;
		constructor(readonly box: { name: string }) {}
		onStart() {
			const self = this as Record<string, unknown>;
			log.push(
				`${this.box.name} ${this.speed} ${self.key} ${(self.target as TransformNode).name} ${JSON.stringify(self.weapon)} ${self.nothing}`,
			);
			expect(self.direction).toBeInstanceOf(Vector3);
			const effect = self.effect as NodeParticleSystemSet;
			expect([effect.name, effect.rootUrl, effect.systemBlocks.length]).toEqual(["fire", "/game/", 1]);
			// Scripts may also read it for themselves.
			expect(NodeParticleSystemSet.Parse(effect).serialize()).toEqual(fire.serialize());
		}
		onUpdate() {
			log.push("spin");
		}
	}
	// Without these calls the values in the metadata would have no declared kind. They do by hand
	// what decorators on the fields would do.
	visibleAsNumber()(Spin.prototype, "speed");
	visibleAsVector3()(Spin.prototype, "direction");
	visibleAsKeyMap()(Spin.prototype, "key");
	visibleAsEntity("node")(Spin.prototype, "target");
	visibleAsAsset("json")(Spin.prototype, "weapon");
	visibleAsAsset("nodeParticleSystemSet")(Spin.prototype, "effect");
	visibleAsEntity("node")(Spin.prototype, "nothing");
	// A module without a class can export functions, which get their object as an argument.
	const functions = { onStart: (object: object) => log.push(`start ${object.constructor.name}`) };
	const off = { onStart: () => log.push("never") };
	const { scene } = await play({ "spin.ts": { default: Spin }, "functions.ts": functions, "off.ts": off });
	// The scene's script starts before those of the box, and these start in the order of their
	// list. The text in the middle is built in `onStart`, so the values were there by then.
	expect(log).toEqual(["start Scene", 'box 2 87 ground {"damage":3} null', "start Mesh"]);
	runFrames(scene, 2);
	expect(log.slice(3)).toEqual(["spin", "spin"]);
	scene.getMeshByName("box")!.dispose();
	runFrames(scene, 2);
	// Three starts and two updates make five entries. The two frames after the box has gone must
	// add none.
	expect(log.length).toBe(5);
	scene.dispose();
	expect(scriptsDictionary.size).toBe(0);
});

test.each([
	["own", true],
	[undefined, false],
] as const)("with controls %s, scripts find the camera attached: %s, and what they make of that stays", async (controls, isAttached) => {
	await exportScene((scene) => {
		scene.cameras[0]!.metadata = { scripts: [{ key: "fix.ts", enabled: true }] };
	});
	const onStart = vi.fn((camera: FreeCamera) => {
		expect(camera.isAttached).toBe(isAttached);
		// Loading must not attach the camera again after the script has detached it; the last
		// check finds it still detached.
		camera.detachControl();
	});
	const scene = new Scene(new NullEngine());
	await loadScene("/game/", "level.korvale", scene, { "fix.ts": { onStart } }, { controls });
	runFrames(scene, 2);
	expect([onStart.mock.calls.length, scene.activeCamera!.isAttached]).toEqual([1, false]);
	scene.dispose();
});

test("a part that is loaded into a running level leaves what is there as it is, and starts only its own scripts", async () => {
	await exportScene((scene) => {
		scene.getMeshByName("box")!.metadata!.scripts = [{ key: "count.ts", enabled: true }];
		scene.fogDensity = 0.5;
	});
	const starts: string[] = [];
	let updates = 0;
	const counting = { onStart: ({ name }: { name: string }) => starts.push(name), onUpdate: () => updates++ };
	const { scene } = await play({ "count.ts": counting });
	// The body is kept for a comparison by identity, which would reveal that the second loading
	// had replaced it.
	const { physicsBody } = scene.getMeshByName("box")!;
	// These values differ from those in both exported files, so taking over either file's settings
	// would show.
	scene.fogDensity = 0.1;
	scene.getPhysicsEngine()!.gravity.y = -1;
	await exportScene((part) => {
		part.getMeshByName("box")!.name = "crate";
		part.getMeshByName("ground")!.name = "shelf";
		part.getMeshByName("crate")!.metadata!.scripts = [{ key: "count.ts", enabled: true }];
	});
	await loadScene("/game/", "level.korvale", scene, { "count.ts": counting });
	expect(starts).toEqual(["box", "crate"]);
	updates = 0;
	runFrames(scene, 3);
	// Three frames with two scripts, the old one of the box and the new one of the crate, make 6
	// updates.
	expect(updates).toBe(6);
	expect([scene.fogDensity, scene.getPhysicsEngine()!.gravity.y]).toEqual([0.1, -1]);
	expect(scene.getMeshByName("box")!.physicsBody).toBe(physicsBody);
	expect(scene.getMeshByName("crate")!.physicsBody).not.toBeNull();
});

test("parts that are loaded together start their scripts once, and none of what the level makes meanwhile", async () => {
	files.set("/game/creak.wav", "RIFF");
	const scripts = [{ key: "count.ts", enabled: true }];
	await exportScene((scene) => {
		scene.getMeshByName("box")!.metadata!.scripts = scripts;
		const yard = new TransformNode("yard", scene);
		yard.metadata = { isStaticGroup: true };
		new TransformNode("cart", scene).parent = yard;
	});
	const starts: string[] = [];
	const scriptsMap = { "count.ts": { onStart: ({ name }: { name: string }) => starts.push(name) } };
	const { scene } = await play(scriptsMap);
	const cart = scene.getTransformNodeByName("cart")!;
	// A script may release what loading has frozen. Loading a part afterwards must not freeze it
	// again.
	cart.unfreezeWorldMatrix();
	await exportScene((part) => {
		Object.assign(part.getMeshByName("box")!, { name: "crate" }).metadata!.scripts = scripts;
		const door = new TransformNode("door", part);
		const record = { ...door.serialize(), isSoundNode: true, soundRelativePath: "creak.wav" };
		door.serialize = () => record;
	});
	const { read } = FileReading;
	FileReading.read = (url) => {
		// With each file that is read, the running level gains a clone that has a script in its
		// metadata. It belongs to the level and not to the part, so loading must not start that
		// script.
		scene.getMeshByName("box")!.clone("wave", null)!.metadata = { scripts };
		return read!(url);
	};
	await Promise.all([1, 2].map(() => loadScene("/game/", "level.korvale", scene, scriptsMap)));
	expect(scene.meshes.filter(({ name }) => name === "wave").length).toBeGreaterThan(2);
	// The box has started with the level, and each of the two loadings starts its own crate once.
	expect(starts).toEqual(["box", "crate", "crate"]);
	expect(cart.isWorldMatrixFrozen).toBe(false);
	const doors = scene.transformNodes.filter(({ name }) => name === "door");
	// Both doors come from the same record, yet each needs a sound of its own. A shared or a
	// missing one would make the set smaller than 2.
	expect(new Set(doors.map(getPlacedSound).filter(Boolean)).size).toBe(2);
});

test("the script of a sprite ends with it, or with the node that holds all of them", async () => {
	await exportScene();
	const scripts = [{ key: "coin.ts", enabled: true }];
	const sprites = ["first", "second"].map((name) => ({ name, metadata: { scripts } }));
	const record = JSON.parse(files.get("/game/level.korvale")!);
	// The sprites exist only inside the record of their manager, so it is written into the JSON by
	// hand, scripts included.
	record.transformNodes.push({ name: "coins", id: "coins", isSpriteManager: true, spriteManager: { sprites } });
	files.set("/game/level.korvale", JSON.stringify(record));
	const log: string[] = [];
	const { scene } = await play({ "coin.ts": { onUpdate: (sprite: { name: string }) => log.push(sprite.name) } });
	// The log is emptied before a single frame, so the result names just the sprites that are
	// still updated.
	const updated = () => {
		log.length = 0;
		runFrames(scene, 1);
		return [...log];
	};
	expect(updated()).toEqual(["first", "second"]);
	scene.spriteManagers[0]!.sprites[0]!.dispose();
	expect(updated()).toEqual(["second"]);
	scene.getTransformNodeByName("coins")!.dispose();
	expect([updated(), scene.spriteManagers]).toEqual([[], []]);
});

test("a script that isn't in the list, or has nothing to run, is named once", async () => {
	await exportScene((scene) => {
		// The same scripts stand on two objects, which would give two warnings each if they
		// weren't told once per script.
		for (const name of ["box", "ground"]) {
			scene.getMeshByName(name)!.metadata!.scripts = [
				{ key: "lost.ts", enabled: true },
				{ key: "empty.ts", enabled: true },
				{ key: "off.ts", enabled: false },
				{ key: "debug.ts", enabled: true, debugOnly: true },
			];
		}
	});
	const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
	await play({ "empty.ts": { speed: 1 } });
	const told = warn.mock.calls.map(([text]) => /^The script "\S+" (doesn't run|does nothing)/.exec(text)?.[0]);
	// The script that is switched off and the one for debugging aren't in the map either, but they
	// must not be reported as lost.
	expect(told.sort()).toEqual(['The script "empty.ts" does nothing', 'The script "lost.ts" doesn\'t run']);
	warn.mockRestore();
});

test.each(["constructor", "onStart", "onUpdate"])("a script that fails in its %s is named with the reason", async (where) => {
	await exportScene((scene) => {
		scene.getMeshByName("box")!.metadata!.scripts = [{ key: "bad.ts", enabled: true }];
	});
	const fail = (at: string) => {
		if (at === where) {
			throw new Error("no ammunition");
		}
	};
	class Bad {
		constructor() {
			fail("constructor");
		}
		onStart = () => fail("onStart");
		onUpdate = () => fail("onUpdate");
	}
	// The constructor and `onStart` fail while the scene loads, `onUpdate` in the first frame.
	// Both steps are in one function, so all three cases reject the same promise.
	const run = async () => runFrames((await play({ "bad.ts": { default: Bad } })).scene, 1);
	await expect(run()).rejects.toThrow('The script "bad.ts" of "box" has failed: no ammunition');
});

test.each([
	["its address", (game: string) => game],
	["its place on the server", () => "/game/"],
])("a game that names its folder by %s asks a web server for whole names, whatever stands in these", async (_, nameFolder) => {
	await exportScene((scene) => {
		const { material } = Object.assign(scene.getMeshByName("box")!, { material: new StandardMaterial("wall", scene) });
		// The texture is made without an address and named afterwards, so the export has the
		// difficult name without a file to load.
		material.diffuseTexture = Object.assign(new Texture(null, scene), { name: "assets/50% #1?.png" });
		const door = new TransformNode("door", scene);
		const birds = new TransformNode("birds", scene);
		const records = [
			[door, { isSoundNode: true, soundRelativePath: "assets/creak #2.wav" }],
			[
				birds,
				{
					isSpriteManager: true,
					spriteManager: { textureUrl: "assets/birds%20.png", sprites: [] },
					atlasJsonRelativePath: "assets/a?b.json",
				},
			],
		] as const;
		for (const [node, more] of records) {
			const record = { ...node.serialize(), ...more };
			node.serialize = () => record;
		}
		scene.metadata!.scripts = [{ key: "talk.ts", enabled: true, values: { text: { type: "asset", value: "assets/text #3.json" } } }];
	});
	const exported = JSON.parse(files.get("/game/level.korvale")!);
	// The geometry of the box gets a file in a folder with a "#" in its name, so folders are
	// tested as well.
	exported.meshes.find(({ name }: { name: string }) => name === "box").delayLoadingFile = "level #1/box.korvalebinarymeshdata";
	const asked: string[] = [];
	const server = createServer(({ url }, response) => {
		// Only a name that was encoded as a whole comes back unchanged. An unencoded "#" would cut
		// off the rest before it is sent, and an unencoded "?" does so here. "birds%20.png" has to
		// arrive as "birds%2520.png", or decoding would turn it into a space.
		const name = decodeURIComponent(url!.split("?")[0]!);
		asked.push(name);
		// The assets needn't be usable, since the test is about the names alone. The errors they
		// cause are silenced below.
		response.end(name.endsWith(".korvale") ? JSON.stringify(exported) : "damaged");
	});
	await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
	onTestFinished(() => void server.close());
	vi.spyOn(console, "error").mockImplementation(() => {});
	// Without a reader of the test's own, the loader goes over the network to the server above.
	FileReading.read = null;
	const scene = new Scene(new NullEngine());
	const { port } = server.address() as AddressInfo;
	const game = `http://127.0.0.1:${port}/game/`;
	class Talk {}
	visibleAsAsset("json")(Talk.prototype, "text");
	// Node has no document. "/game/" names no server, so it has to be resolved against the address
	// of a page.
	vi.stubGlobal("document", { baseURI: `${game}index.html` });
	onTestFinished(() => void vi.unstubAllGlobals());
	// In the name of the scene, "?newest" is a query and must not become part of the file's name,
	// while the "#" before it must.
	await loadScene(nameFolder(game), "level #1.korvale?newest", scene, { "talk.ts": { default: Talk } });
	const names = [
		"level #1.korvale",
		"level #1/box.korvalebinarymeshdata",
		"assets/50% #1?.png",
		"assets/creak #2.wav",
		"assets/birds%20.png",
	];
	const all = [...names, "assets/a?b.json", "assets/text #3.json"].map((name) => `/game/${name}`);
	// A file may be asked for more than once, so the names are compared as a set, and their order
	// doesn't matter.
	await vi.waitFor(() => expect([...new Set(asked)].sort()).toEqual(all.sort()));
});

test("a missing file rejects; a scene that ends meanwhile is left alone; a missing asset costs only itself", async () => {
	await expect(play()).rejects.toThrow("level.korvale");
	// Some web servers answer with a page of HTML instead of an error if a file is missing. That
	// has to be reported as a missing file, unlike the broken JSON after it.
	files.set("/game/level.korvale", "<html>");
	await expect(play()).rejects.toThrow('"level.korvale": there is no such file');
	files.set("/game/level.korvale", "{");
	await expect(play()).rejects.toThrow('"level.korvale" is not an exported scene');
	await exportScene((scene) => {
		const values = { weapon: { type: "asset", value: "assets/missing.json" } };
		scene.getMeshByName("box")!.metadata!.scripts = [{ key: "spin.ts", enabled: true, values }];
	});
	const scene = new Scene(new NullEngine());
	const loading = loadScene("/game/", "level.korvale", scene);
	// The scene ends before its file has been read. Loading must then finish without an error and
	// put nothing into it.
	scene.dispose();
	await loading;
	expect(scene.meshes.length).toBe(0);

	const said = vi.spyOn(console, "error").mockImplementation(() => {});
	const weapons: unknown[] = [];
	class Spin {
		weapon = "none yet";
		onStart() {
			weapons.push(this.weapon);
		}
	}
	visibleAsAsset("json")(Spin.prototype, "weapon");
	await play({ "spin.ts": { default: Spin } });
	// The value from the class would look like a weapon that is still to come; null tells the
	// script that there is none.
	expect(weapons).toEqual([null]);
	expect(said.mock.calls.join()).toContain("assets/missing.json");
	said.mockRestore();
});

// The first three messages mean missing code, the others a broken connection. The first one fits
// both patterns, and `describeFailure` tests for missing code before the connection.
test.each([
	"Failed to fetch dynamically imported module: https://a.b/physics-3f2.js",
	"error loading dynamically imported module: https://a.b/physics-3f2.js",
	"Importing a module script failed.",
	'Can\'t load "https://a.b/scene/level.korvale": Failed to fetch',
	'Can\'t load "https://a.b/scene/level.korvale": network error',
])("players whose game was replaced on the server, or whose connection broke, are told what to do (%s)", (message) => {
	expect(describeFailure(new TypeError(message))).toMatch("Load the page again");
});

test("the notice of a missing level goes when another one opens", async () => {
	await exportScene();
	const { scene } = await play();
	const notice = { showError: vi.fn(), remove: vi.fn() };
	const find = vi.spyOn(CanvasNotice, "of").mockReturnValue(notice as unknown as CanvasNotice);
	onTestFinished(() => find.mockRestore());
	await expect(openScene(scene, "missing")).rejects.toThrow("no such file");
	// The failed opening shows one notice and removes none, so the player can read why the level
	// didn't change.
	expect([notice.showError, notice.remove].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);

	const engine = scene.getEngine();
	const opening = openScene(scene, "level");
	await vi.waitFor(() => expect(engine.activeRenderLoops).toHaveLength(1));
	// No browser calls the render loop here, so the test runs it once by hand when it has been
	// registered. The opening can then finish.
	engine.activeRenderLoops[0]!();
	await opening;
	// Only now is the old scene disposed and the notice taken away.
	expect([scene.isDisposed, notice.remove.mock.calls.length]).toEqual([true, 1]);
});

/**
 * Node has no ResizeObserver. This one has just the method for its end, which is enough because
 * nothing changes its size here.
 */
class IgnoredObserver {
	disconnect() {}
}

test("a game that has ended has no notice any more", () => {
	vi.stubGlobal("ResizeObserver", IgnoredObserver);
	onTestFinished(() => void vi.unstubAllGlobals());
	const engine = new NullEngine();
	// The notice needs only these few members of an element, so no document has to be set up.
	const box = { style: {}, replaceChildren() {}, remove() {} };
	engine.inputElement = { ownerDocument: { createElement: () => box } } as unknown as HTMLElement;
	expect(CanvasNotice.of(engine)).not.toBeNull();
	engine.dispose();
	// After the engine's end, asking for the notice must return null and not make another one for
	// a canvas that is no longer in use.
	expect(CanvasNotice.of(engine)).toBeNull();
});
