// Small scenes for `pictures.page.test.ts`: each case draws one, changes one value as a user would, and draws again.

import { RenderTarget, type WebGPURenderer } from "three/webgpu";
import {
	AbstractMesh,
	ArcRotateCamera,
	type BlockValue,
	Bone,
	CascadedShadowGenerator,
	ClusteredLightContainer,
	Color3,
	Constants,
	CubeTexture,
	DefaultRenderingPipeline,
	DirectionalLight,
	Engine,
	FreeCamera,
	HemisphericLight,
	type Light,
	Material,
	Matrix,
	Mesh,
	MeshBuilder,
	MeshDebugPlugin,
	MorphTarget,
	MorphTargetManager,
	MultiMaterial,
	NodeMaterial,
	NodeMaterialBlock,
	NodeMaterialBlockConnectionPointTypes,
	PBRMaterial,
	Plane,
	PointLight,
	RawTexture,
	Scene,
	SelectionOutlineLayer,
	SetPropertyByPath,
	ShaderMaterial,
	ShadowGenerator,
	Skeleton,
	SpotLight,
	StandardMaterial,
	SubMesh,
	Texture,
	Vector3,
	Viewport,
} from "../index.ts";
import type { Brush } from "./surface/brush.ts";

/**
 * Both are even, so that column 48 and row 36 are the middle pixel that `resetCard` reads. The
 * regions of the cases are given in pixels of this size and have to be measured again when it
 * changes.
 */
const [width, height] = [96, 72];

/**
 * What `open` leaves behind for the functions that draw. `read` renders the scene each time it is
 * called, so two calls give two separate pictures.
 */
interface Stage {
	engine: Engine;
	/** RGBA, the top row first. */
	read(scene: Scene): Promise<Uint8ClampedArray>;
}

/** Numbers of pixels: left, top, right, bottom. */
type Region = [number, number, number, number];

/**
 * A case needs either `change`, or `path` together with `to`; where both are there, `change` wins.
 * What `build` returns is the object that `change` receives or that `path` starts from.
 */
interface Case {
	name: string;
	/** Builds the scene; gives what is changed afterwards. */
	build(scene: Scene): object | Promise<object>;
	/** Either a path of a value with its new value, or a function. */
	path?: string;
	to?: unknown;
	/**
	 * `never` lets each case declare the type of target that its own `build` returns. The callers
	 * cast, so nothing checks that the two fit together.
	 */
	change?(target: never, scene: Scene): void;
	region?: Region;
	/** How much the region must differ on average, of 255. */
	least?: number;
	/** For changes that must not show: how much it may differ. */
	most?: number;
}

/**
 * Set by `open`, which has to be awaited before anything is drawn.
 */
let stage: Stage;

/**
 * Gives false before anything is made when WebGPU is asked for but not supported; `stage` stays
 * unset then.
 */
export async function open(webgpu: boolean): Promise<boolean> {
	if (webgpu && !(await Engine.IsWebGPUSupported())) {
		return false;
	}
	// The WebGL canvas is an element of the document's kind, because `resetCard` uses it as one.
	// With WebGPU the picture is read from a target and not from the canvas.
	const canvas = webgpu ? new OffscreenCanvas(width, height) : document.createElement("canvas");
	[canvas.width, canvas.height] = [width, height];
	const engine = new Engine(canvas, { webgpu });
	await engine.initialize();
	stage = { engine, read: webgpu ? readTarget(engine) : async (scene) => readCanvas(scene, canvas) };
	return true;
}

/**
 * Rendering and copying happen in one task. A WebGL canvas whose buffer isn't preserved may lose
 * its content once control goes back to the browser.
 */
function readCanvas(scene: Scene, canvas: HTMLCanvasElement | OffscreenCanvas): Uint8ClampedArray {
	scene.render();
	return grab(canvas);
}

/**
 * A canvas with a WebGL context has no `getImageData`, so its picture is first drawn onto a 2D
 * canvas of the same size. That also puts the top row first, as `Stage` promises.
 */
function grab(canvas: HTMLCanvasElement | OffscreenCanvas): Uint8ClampedArray<ArrayBuffer> {
	const context = new OffscreenCanvas(width, height).getContext("2d")!;
	context.drawImage(canvas, 0, 0);
	return context.getImageData(0, 0, width, height).data;
}

/** Browsers without a screen can't show what WebGPU draws on a canvas: draw beside it and fetch the numbers. */
function readTarget(engine: Engine): Stage["read"] {
	const { renderer } = engine.drawing as unknown as { renderer: WebGPURenderer };
	const target = new RenderTarget(width, height);
	return async (scene) => {
		// The target is set for the rendering alone and taken off before the wait for the bytes,
		// so that nothing drawn meanwhile lands in it.
		renderer.setRenderTarget(target);
		scene.render();
		renderer.setRenderTarget(null);
		const bytes = await renderer.readRenderTargetPixelsAsync(target, 0, 0, width, height);
		return new Uint8ClampedArray(bytes.buffer as ArrayBuffer, bytes.byteOffset, width * height * 4); // rows have no gaps at this width
	};
}

// ── Things to look at ──

function look(scene: Scene, from = new Vector3(0, 0, -3)): FreeCamera {
	const camera = new FreeCamera("camera", from, scene);
	camera.setTarget(Vector3.Zero());
	camera.minZ = 0.1;
	return camera;
}

/**
 * The light travels down, towards -x and away from a viewer at negative z, so the sides that the
 * camera sees are lit, with a shaded part left over.
 */
function shine(scene: Scene): DirectionalLight {
	return new DirectionalLight("sun", new Vector3(-0.6, -1, 1), scene);
}

/**
 * In an empty scene the ball becomes `scene.meshes[0]` and the sun `scene.lights[0]`; several
 * cases reach for them by these places. Its radius is 1, around the origin.
 */
function ball(scene: Scene): Mesh {
	look(scene);
	shine(scene);
	return MeshBuilder.CreateSphere("ball", { diameter: 2, segments: 16 }, scene);
}

/**
 * Gives a builder and not a material, so that a table row can hold it and each run builds into its
 * own scene. `prepare` comes last, so it can override the values set here, and it is awaited
 * because some pictures have to load first. The material is the target of the case.
 */
function pbr(prepare?: (material: PBRMaterial, scene: Scene) => void | Promise<void>) {
	return async (scene: Scene) => {
		const material = new PBRMaterial("material", scene);
		material.metallic = 0;
		material.roughness = 0.4;
		// A middle grey leaves room both ways: a channel raised to 1 shows as well as one lowered
		// to 0.
		material.albedoColor = new Color3(0.4, 0.4, 0.4);
		ball(scene).material = material;
		await prepare?.(material, scene);
		return material;
	};
}

/**
 * Works like `pbr` and starts from the same grey, but with the simpler kind of material.
 */
function standard(prepare?: (material: StandardMaterial, scene: Scene) => void | Promise<void>) {
	return async (scene: Scene) => {
		const material = new StandardMaterial("material", scene);
		material.diffuseColor = new Color3(0.4, 0.4, 0.4);
		ball(scene).material = material;
		await prepare?.(material, scene);
		return material;
	};
}

/** A physical surface with a picture, made of blocks. */
function graphOfBall(scene: Scene): NodeMaterial {
	const { Float, Color3: Color } = NodeMaterialBlockConnectionPointTypes;
	const input = (type: number, value: BlockValue) => Object.assign(new NodeMaterialBlock("InputBlock"), { type, value });
	const picture = Object.assign(new NodeMaterialBlock("TextureBlock"), { texture: checker(scene) });
	const tint = input(Color, new Color3(1, 1, 1));
	// This block is used twice. White times 0.4 gives the grey of `pbr`, and 0.4 is its roughness
	// too; the case that compares the two surfaces depends on both.
	const shade = input(Float, 0.4);
	const shaded = new NodeMaterialBlock("MultiplyBlock").connect("left", tint).connect("right", shade);
	const color = new NodeMaterialBlock("MultiplyBlock").connect("left", picture, "rgb").connect("right", shaded);
	const light = new NodeMaterialBlock("PBRLightBlock")
		.connect("color", color)
		.connect("metallic", input(Float, 0.5))
		.connect("roughness", shade);
	const material = new NodeMaterial("graph", scene);
	const output = new NodeMaterialBlock("FragmentOutputBlock").connect("rgb", light);
	// The light's inputs include `color` and, as its roughness, `shade`, which is also in the list
	// by hand. The `Set` keeps each block once.
	const inputs = [...light.connections.values()].map(({ block }) => block);
	material.attachedBlocks = [...new Set([picture, tint, shade, shaded, ...inputs, light, output])];
	material.build();
	return material;
}

/** Squares in two colours, RGBA. */
function checker(scene: Scene, one = [255, 255, 255, 255], other = [0, 0, 0, 0]): RawTexture {
	// Adding the row number shifts every second row by one square. Index 0 gives 0, which is even,
	// so `other`; index 8 lies right below it in row 1 and gives 8 + 1 = 9, so `one`.
	const pixels = new Uint8Array(Array.from({ length: 64 }, (_, index) => ((index + (index >> 3)) % 2 ? one : other)).flat());
	return new RawTexture(pixels, 8, 8, scene);
}

/** Bumps that lean to the right; higher on every second square. */
const slope = (scene: Scene) => checker(scene, [220, 128, 180, 255], [128, 128, 255, 0]);

/** As from a file. */
function picture(scene: Scene): Promise<Texture> {
	const canvas = document.createElement("canvas");
	canvas.width = canvas.height = 8;
	const context = canvas.getContext("2d")!;
	context.fillStyle = "#f80";
	// The left half is painted and the right half stays transparent, so moving or repeating the
	// picture across shows.
	context.fillRect(0, 0, 4, 8);
	return new Promise((resolve) => {
		// The promise waits for `onLoad`, or the first picture could be drawn without the texture,
		// whose arrival would then pass for the change. The callback reads `texture`, so it must
		// not be called before the constructor has returned.
		const texture: Texture = new Texture(canvas.toDataURL(), scene, { onLoad: () => resolve(texture) });
	});
}

/**
 * The painted sky is the same for each case and is kept as a data address. The texture made from
 * it belongs to one scene and is made anew each time.
 */
let skyAddress = "";

async function sky(scene: Scene): Promise<CubeTexture> {
	if (!skyAddress) {
		const canvas = document.createElement("canvas");
		[canvas.width, canvas.height] = [64, 32];
		const context = canvas.getContext("2d")!;
		// Sky above, ground below, and one red patch off the middle. Without the patch the picture
		// would be the same all the way round, and a turn of the sky couldn't show.
		for (const [color, x, y, w, h] of [
			["#8ac", 0, 0, 64, 16],
			["#531", 0, 16, 64, 16],
			["#f00", 40, 4, 10, 10],
		] as const) {
			context.fillStyle = color;
			context.fillRect(x, y, w, h);
		}
		skyAddress = canvas.toDataURL();
	}
	return new Promise((resolve, reject) => {
		const texture = new CubeTexture(skyAddress, scene, {
			onLoad: () => resolve(texture),
			// A sky that can't be loaded makes the case fail with its message; without this the
			// case would wait for ever.
			onError: (message) => reject(new Error(message)),
		});
	});
}

/**
 * A `pbr` builder in a scene with surroundings. Values such as `environmentIntensity` have nothing
 * to scale without them. The sky is in place before `more` runs, which gets the material alone.
 */
const withSky = (more?: (material: PBRMaterial) => void) =>
	pbr(async (material, scene) => {
		scene.environmentTexture = await sky(scene);
		more?.(material);
	});

/** A ground seen from above at a slant, and something above it. */
function room(scene: Scene): { ground: Mesh; box: Mesh } {
	look(scene, new Vector3(0, 5, -5)).fov = 0.9;
	const ground = MeshBuilder.CreateGround("ground", { width: 8, height: 8, subdivisions: 1 }, scene);
	const box = MeshBuilder.CreateBox("box", { size: 1 }, scene);
	// The box has a size of 1, so its underside hovers at 1.2 - 0.5 = 0.7 above the ground. The
	// gap keeps its shadow apart from it, where the raised camera can see it.
	box.position.y = 1.2;
	ground.receiveShadows = true;
	return { ground, box };
}

/**
 * Puts a light into the room and hands out that light as the target, so the paths of these cases
 * begin at the light.
 */
const withLight =
	<T extends Light>(make: (scene: Scene) => T) =>
	(scene: Scene): T => {
		room(scene);
		return make(scene);
	};

const lamp = withLight((scene) => new PointLight("lamp", new Vector3(0.5, 4, 0), scene));
const spot = withLight((scene) => new SpotLight("spot", new Vector3(0.5, 4, 0), new Vector3(0, -1, 0), 1.2, 2, scene));
const fromAbove = withLight((scene) => new HemisphericLight("sky", new Vector3(0, 1, 0), scene));

/** Without a sun. */
const skyOn = (build: (scene: Scene) => Promise<unknown>) => async (scene: Scene) => {
	await build(scene);
	// The first light is the sun that `ball` made. It would outshine what the hemispheric light
	// does, and that light is the target here, in place of what `build` returned.
	scene.lights[0]!.setEnabled(false);
	return new HemisphericLight("sky", new Vector3(0, 1, 0), scene);
};

/**
 * Gives the builder of a room in which the box casts a shadow onto the ground, from a map of 256
 * pixels a side. `prepare` runs once the caster is in, and whatever it sets already counts in the
 * first picture. The generator is the target.
 */
const shadow =
	(make: (scene: Scene) => Light, prepare?: (generator: ShadowGenerator) => void, isCascaded = false) =>
	(scene: Scene): ShadowGenerator => {
		const { box } = room(scene);
		// A faint light from above, so that the ground in the shadow isn't quite black.
		new HemisphericLight("sky", new Vector3(0, 1, 0), scene).intensity = 0.2;
		const type = isCascaded ? CascadedShadowGenerator : ShadowGenerator;
		const generator = new type(256, make(scene));
		generator.addShadowCaster(box);
		prepare?.(generator);
		return generator;
	};

/** Of something that is seen through. */
const glassShadow = (prepare?: (generator: ShadowGenerator) => void) =>
	shadow(shine, (generator) => {
		// `prepare` gets nothing but the generator, so the way to the box leads through its light
		// to the scene. The material is exchanged before the case's own `prepare` runs.
		const scene = generator.getLight().getScene();
		scene.getMeshByName("box")!.material = Object.assign(new StandardMaterial("glass", scene), { alpha: 0.5 });
		prepare?.(generator);
	});

const sunShadow = (prepare?: (generator: ShadowGenerator) => void) => shadow(shine, prepare);
/**
 * Unlike `lamp`, this makes no room, since `shadow` has already made one. The same goes for
 * `spotAbove`.
 */
const lampAbove = (scene: Scene) => new PointLight("lamp", new Vector3(0.5, 4, 0), scene);
const spotAbove = (scene: Scene) => new SpotLight("spot", new Vector3(0.5, 4, 0), new Vector3(0, -1, 0), 1.6, 1, scene);

/**
 * One object that many cases hand to their materials, so none may change a channel of it in place;
 * the next case would start from another colour.
 */
const red = new Color3(1, 0, 0);

/**
 * The occlusion picture and the surroundings are both needed, as the two rows that use this change
 * how the one dims the other.
 */
const withAmbient = pbr(async (material, scene) => {
	scene.environmentTexture = await sky(scene);
	material.ambientTexture = checker(scene);
});

/** One row a value: path, new value, and where it needs more than a plain ball how that is made. */
const pbrValues: [path: string, to: unknown, build?: ReturnType<typeof pbr>][] = [
	["albedoColor.r", 1],
	["alpha", 0.3],
	["metallic", 1],
	["roughness", 1],
	["metallicF0Factor", 0, withSky()],
	["baseWeight", 0],
	["emissiveColor.g", 1],
	["emissiveIntensity", 0, pbr((m) => void (m.emissiveColor = red))],
	["directIntensity", 0],
	["environmentIntensity", 0, withSky()],
	["specularIntensity", 0, withSky()],
	["disableLighting", true],
	["unlit", true],
	["reflectionColor.r", 0, withSky((m) => void (m.metallic = 1))],
	["metallicReflectanceColor.r", 0, withSky((m) => void (m.metallicF0Factor = 8))],
	["albedoColor.g", 0, pbr((m) => void Object.assign(m, { metallic: null, roughness: null }))],
	["reflectivityColor.r", 0, withSky((m) => void Object.assign(m, { metallic: null, roughness: null, microSurface: 0.9 }))],
	["microSurface", 0.2, withSky((m) => void Object.assign(m, { metallic: null, roughness: null, microSurface: 0.9 }))],
	["sheen.isEnabled", true],
	["sheen.intensity", 0, pbr((m) => void (m.sheen.isEnabled = true))],
	["sheen.color.g", 0, pbr((m) => void (m.sheen.isEnabled = true))],
	["iridescence.isEnabled", true, withSky((m) => void (m.metallic = 1))],
	["iridescence.maximumThickness", 900, withSky((m) => void Object.assign(m, { metallic: 1 }, (m.iridescence.isEnabled = true)))],
	["iridescence.indexOfRefraction", 2, withSky((m) => void Object.assign(m, { metallic: 1 }, (m.iridescence.isEnabled = true)))],
	["clearCoat.isEnabled", true, withSky((m) => void (m.roughness = 1))],
	["anisotropy.intensity", 0, pbr((m) => void Object.assign(m, { metallic: 1 }, (m.anisotropy.isEnabled = true)))],
	["anisotropy.angle", 1.5, pbr((m) => void Object.assign(m, { metallic: 1 }, (m.anisotropy.isEnabled = true)))],
	["subSurface.isRefractionEnabled", true, withSky()],
	[
		"subSurface.indexOfRefraction",
		1.05,
		withSky((m) => void Object.assign(m, { roughness: 0 }, (m.subSurface.isRefractionEnabled = true))),
	],
	["subSurface.refractionIntensity", 0.2, withSky((m) => void (m.subSurface.isRefractionEnabled = true))],
	["subSurface.isTranslucencyEnabled", true],
	["subSurface.translucencyIntensity", 0.1, pbr((m) => void (m.subSurface.isTranslucencyEnabled = true))],
	["subSurface.tintColor.r", 0.1, pbr((m) => void (m.subSurface.isTranslucencyEnabled = true))],
	["imageProcessingConfiguration.exposure", 2],
	["imageProcessingConfiguration.contrast", 1.8],
	["imageProcessingConfiguration.toneMappingEnabled", true],
	["invertNormalMapX", true, pbr((m, scene) => void (m.bumpTexture = slope(scene)))],
	["disableBumpMap", true, pbr((m, scene) => void (m.bumpTexture = slope(scene)))],
	["useObjectSpaceNormalMap", true, pbr((m, scene) => void (m.bumpTexture = slope(scene)))],
	[
		"useParallax",
		true,
		pbr((m, scene) => void Object.assign(m, { bumpTexture: slope(scene), albedoTexture: checker(scene), parallaxScaleBias: 0.3 })),
	],
	["useAlphaFromAlbedoTexture", true, pbr((m, scene) => void (m.albedoTexture = checker(scene)))],
	["transparencyMode", PBRMaterial.PBRMATERIAL_OPAQUE, pbr((m) => void (m.alpha = 0.3))],
	[
		"alphaCutOff",
		0.9,
		pbr((m, scene) => void Object.assign(m, { forceAlphaTest: true, albedoTexture: checker(scene, [255, 255, 255, 200]) })),
	],
	["forceAlphaTest", true, pbr((m, scene) => void (m.albedoTexture = checker(scene)))],
	["ambientTextureStrength", 0, withAmbient],
	["useRadianceOcclusion", false, withAmbient],
	[
		"useMetallnessFromMetallicTextureBlue",
		true,
		withSky((m) => void Object.assign(m, { metallic: null, roughness: null, metallicTexture: checker(m.getScene(), [255, 255, 0, 255]) })),
	],
];

/** Pictures that a surface can have; drawn without, then with one. */
const pbrPictures: [slot: string, build?: ReturnType<typeof pbr>][] = [
	["albedoTexture"],
	["bumpTexture"],
	["metallicTexture", withSky((m) => void (m.metallic = 1))],
	["microSurfaceTexture"],
	["reflectivityTexture", withSky((m) => void Object.assign(m, { metallic: null, roughness: null }))],
	["metallicReflectanceTexture", withSky((m) => void (m.metallicF0Factor = 8))],
	["ambientTexture", withSky()],
	["emissiveTexture", pbr((m) => void (m.emissiveColor = red))],
	["opacityTexture"],
	["lightmapTexture"],
	["sheen.texture", pbr((m) => void (m.sheen.isEnabled = true))],
	["clearCoat.bumpTexture", withSky((m) => void (m.clearCoat.isEnabled = true))],
	["anisotropy.texture", pbr((m) => void Object.assign(m, { metallic: 1 }, (m.anisotropy.isEnabled = true)))],
	["iridescence.texture", withSky((m) => void Object.assign(m, { metallic: 1 }, (m.iridescence.isEnabled = true)))],
	[
		"subSurface.thicknessTexture",
		pbr((m) => void Object.assign(m.subSurface, { isTranslucencyEnabled: true, tintColor: new Color3(0.1, 0.5, 1) })),
	],
	["detailMap.texture", pbr((m) => void (m.detailMap.isEnabled = true))],
];

/**
 * Rows without a builder start from a plain `standard()`. Those that set a picture to null build
 * with one, so what shows is the picture going away.
 */
const standardValues: [path: string, to: unknown, build?: ReturnType<typeof standard>][] = [
	["diffuseColor.r", 1],
	["specularColor.r", 0],
	["specularPower", 4],
	["emissiveColor.b", 1],
	["alpha", 0.3],
	["directIntensity", 0],
	["specularIntensity", 0],
	["disableLighting", true],
	["ambientColor.r", 1, standard((_, scene) => void (scene.ambientColor = new Color3(0.5, 0.5, 0.5)))],
	["diffuseTexture.uScale", 3, standard(async (m, scene) => void (m.diffuseTexture = await picture(scene)))],
	["diffuseTexture.level", 0.2, standard((m, scene) => void (m.diffuseTexture = checker(scene)))],
	["diffuseTexture", null, standard((m, scene) => void (m.diffuseTexture = checker(scene)))],
	["bumpTexture", null, standard((m, scene) => void (m.bumpTexture = slope(scene)))],
	["specularTexture", null, standard((m, scene) => void Object.assign(m, { specularTexture: checker(scene), specularPower: 4 }))],
	["emissiveTexture", null, standard((m, scene) => void (m.emissiveTexture = checker(scene)))],
	["ambientTexture", null, standard((m, scene) => void (m.ambientTexture = checker(scene)))],
	["opacityTexture", null, standard((m, scene) => void (m.opacityTexture = checker(scene)))],
	["reflectionTexture", null, standard(async (m, scene) => void (m.reflectionTexture = await sky(scene)))],
	["reflectionTexture.rotationY", 2, standard(async (m, scene) => void (m.reflectionTexture = await sky(scene)))],
	["wireframe", true],
	["pointsCloud", true],
];

const blended = (alphaMode: number) =>
	standard((material, scene) => {
		// The background gets some green and the ball an alpha of 0.3. Both sides of the blending
		// then carry weight, and another way of mixing them gives another colour.
		scene.clearColor.g = 0.5;
		Object.assign(material, { alpha: 0.3, alphaMode, disableLighting: true });
	});

/**
 * `tryCase` and `changeWhileRunning` find a case by its name and take the first that fits. Names
 * therefore have to be unique; a second case of the same name would never run.
 */
const cases: Case[] = [
	...pbrValues.map(([path, to, build = pbr()]) => ({ name: `PBR ${path}`, build, path, to })),
	...pbrPictures.map(([path, build = pbr()]) => ({
		name: `PBR ${path}`,
		build,
		// A normal picture needs directions in its colours, which `slope` has. The pattern looks
		// at the end of the path, so `clearCoat.bumpTexture` gets one as well as `bumpTexture`.
		change: (material: PBRMaterial, scene: Scene) =>
			SetPropertyByPath(material, path, /bumpTexture$/.test(path) ? slope(scene) : checker(scene)),
	})),
	...standardValues.map(([path, to, build = standard()]) => ({ name: `standard ${path}`, build, path, to })),
	...Object.entries(Constants)
		// Colours multiplied beforehand come out the same.
		.filter(([name]) => name.startsWith("ALPHA_") && !/COMBINE|PREMULTIPLIED/.test(name))
		.map(([name, mode]) => ({ name, build: blended(Constants.ALPHA_COMBINE), path: "alphaMode", to: mode })),
	...(
		[
			["lamp", lamp, "intensity", 0.3],
			["lamp", lamp, "position.x", -3],
			["lamp", lamp, "diffuse.g", 0],
			["lamp", lamp, "specular.g", 0],
			["lamp", lamp, "range", 5],
			["lamp", lamp, "intensityMode", 1],
			["lamp", lamp, "excludedMeshes", null],
			["spot", spot, "angle", 0.5],
			["spot", spot, "exponent", 20],
			["spot", spot, "innerAngle", 1],
			["spot", spot, "direction.x", 0.5],
			["sky", fromAbove, "groundColor.r", 1, 0.3],
			["sky", fromAbove, "direction.y", -1],
			["sky on a matt ball", skyOn(standard()), "specular.g", 0],
			["sky on metal", skyOn(pbr((m) => void (m.metallic = 1))), "specular.g", 0, 5],
			["sun", withLight(shine), "direction.y", -0.2],
		] as const
	).map(([light, build, path, to, least = 0.5]) => ({
		name: `${light} ${path}`,
		build,
		path,
		to,
		least,
		...(path === "excludedMeshes" && { change: (target: Light, scene: Scene) => void (target.excludedMeshes = [...scene.meshes]) }),
	})),
	{
		name: "shader material",
		build: (scene) => {
			const material = new ShaderMaterial("own", scene, {
				paint: ({ words, uniform, texture, uv }: Brush) => words.vec4(uniform("tint", "vec3"), 1).mul(texture("sheets", 1).sample(uv)),
			});
			ball(scene).material = material;
			// The setters can be chained because they return the material, which is thereby the
			// target that `change` receives.
			return material.setVector3("tint", new Vector3(1, 0, 0)).setTextureArray("sheets", [checker(scene), checker(scene)]);
		},
		change: (material: ShaderMaterial) => void material.setVector3("tint", new Vector3(0, 0, 1)),
	},
	{
		name: "a matrix of an own shader",
		build: (scene) => {
			const material = new ShaderMaterial("own", scene, {
				// The shader sends a constant red through the matrix. The identity leaves (1, 0,
				// 0, 1), and a scaling by 0 in x makes it (0, 0, 0, 1), so the ball goes from red
				// to black.
				paint: ({ words, uniform }: Brush) => uniform("turn", "mat4").mul(words.vec4(1, 0, 0, 1)),
			});
			ball(scene).material = material;
			return material.setMatrix("turn", Matrix.Identity());
		},
		change: (material: ShaderMaterial) => void material.setMatrix("turn", Matrix.Scaling(0, 1, 1)),
	},
	{
		name: "node material: an input",
		build: (scene) => {
			const material = new NodeMaterial("graph", scene);
			material.setToDefault();
			material.build();
			ball(scene).material = material;
			return material;
		},
		// Relies on the first input block of the default graph holding a colour.
		change: (material: NodeMaterial) => void (material.getInputBlocks()[0]!.value = new Color3(1, 0, 0)),
	},
	{
		name: "node material: the same surface as a physical one",
		build: pbr((m, scene) => void Object.assign(m, { albedoTexture: checker(scene), metallic: 0.5 })),
		// The graph repeats what the first material was built with: the checker picture, the grey
		// of 0.4, metallic 0.5 and roughness 0.4. The exchange may therefore shift the picture by
		// no more than 0.2 on average.
		change: (_, scene) => void (scene.meshes[0]!.material = graphOfBall(scene)),
		most: 0.2,
	},
	...(["above", "below"] as const).map((side) => ({
		name: `glass shows a box on the side where it is: ${side} the middle`,
		build: pbr((m, scene) => {
			Object.assign(m, { roughness: 0, albedoColor: new Color3(1, 1, 1) });
			// An index of 1.02 hardly bends the view, so the box appears through the glass about
			// where it really stands.
			Object.assign(m.subSurface, { isRefractionEnabled: true, indexOfRefraction: 1.02 });
			const box = MeshBuilder.CreateBox("box", { size: 0.7 }, scene);
			box.position.set(0, 0.7, 1.5);
			box.material = Object.assign(new StandardMaterial("red", scene), { emissiveColor: red });
		}) as Case["build"],
		// The box stands behind the upper half of the ball. When it leaves, the region above the
		// middle row, 36, must differ by at least 10 and the one below by at most 2. Glass that
		// showed its background upside down would fail both.
		change: (_: PBRMaterial, scene: Scene) => void (scene.getMeshByName("box")!.position.x = 50),
		region: (side === "above" ? [42, 20, 54, 32] : [42, 40, 54, 52]) as Region,
		...(side === "above" ? { least: 10 } : { most: 2 }),
	})),
	...[false, true].map((hasSky) => ({
		name: `a box behind glass moves, ${hasSky ? "with" : "without"} surroundings`,
		build: (hasSky ? withSky : pbr)((m: PBRMaterial) => {
			// `withSky` passes the material alone while `pbr` passes the scene too. Asking the
			// material for its scene lets one function serve both.
			const scene = m.getScene();
			Object.assign(m, { albedoColor: new Color3(1, 1, 1), roughness: 0, metallic: 0 });
			m.subSurface.isRefractionEnabled = true;
			const box = MeshBuilder.CreateBox("box", { size: 0.8 }, scene);
			box.position.z = 2;
			box.material = Object.assign(new StandardMaterial("red", scene), { emissiveColor: red });
		}),
		change: (_: PBRMaterial, scene: Scene) => void (scene.getMeshByName("box")!.position.x = 50),
		region: [36, 24, 60, 48] as Region,
		least: 10,
	})),
	{
		name: "another material beside a broken one",
		build: pbr((_, scene) => {
			const broken = new PBRMaterial("broken", scene);
			broken.albedoColor = null as unknown as Color3; // as a script may do
			// This box fits inside the ball: its corners are 0.87 from the middle and the ball's
			// radius is 1. It hides nothing of the ball, whose new colour has to show.
			MeshBuilder.CreateBox("broken", { size: 1 }, scene).material = broken;
		}),
		path: "albedoColor.r",
		to: 1,
	},
	{
		name: "smooth metal turns rough",
		build: withSky((m) => void Object.assign(m, { metallic: 1, roughness: 0 })),
		path: "roughness",
		to: 1,
	},
	{ name: "lamp radius", build: pbr(), change: (_, scene) => void (scene.lights[0]!.radius = 1) },
	{
		name: "lamp held by a container",
		build: lamp,
		// The container takes the lamp and is switched off at once. The lamp has to go dark with
		// it, although the lamp itself was never switched off.
		change: (light: Light, scene) => void new ClusteredLightContainer("container", [light], scene).setEnabled(false),
	},
	...(
		[
			["sun", sunShadow()],
			["soft sun", sunShadow((g) => void (g.usePercentageCloserFiltering = true))],
			["sun of a size", sunShadow((g) => void (g.useContactHardeningShadow = true))],
			["exponential sun", sunShadow((g) => void (g.useBlurExponentialShadowMap = true))],
			["cascaded sun", shadow(shine, undefined, true)],
			["lamp", shadow(lampAbove)],
			["spot", shadow(spotAbove)],
		] as const
	).map(([light, build]) => ({ name: `shadow darkness, ${light}`, build, path: "darkness", to: 1, least: 1 })),
	{
		// Seen as far as that, what is near would be too near.
		name: "shadow darkness, lamp whose range ends long before its farthest caster",
		build: (scene) => {
			const generator = shadow(lampAbove)(scene);
			// The tower stands 100,000 away and the light ends at 20. The shadow of the near box
			// must still be there, or taking the darkness off it would change nothing and the case
			// would fail.
			(generator.getLight() as PointLight).range = 20;
			const tower = MeshBuilder.CreateBox("tower", { size: 1 }, scene);
			tower.position.x = 100_000;
			return generator.addShadowCaster(tower);
		},
		path: "darkness",
		to: 1,
		least: 1,
	},
	{
		name: "cascades of a fixed length",
		build: shadow(shine, (g) => void Object.assign(g, { lambda: 0, shadowMaxZ: 200 }), true),
		path: "autoCalcDepthBounds",
		to: false,
		least: 0.05,
	},
	...(["poisson", "percentageCloser", "contactHardening"] as const).map((filter) => ({
		name: `shadow filter, ${filter}`,
		build: sunShadow(),
		path: "_filter",
		to: filter,
		least: 0.02,
	})),
	...(
		[
			["bias", 1, sunShadow()],
			["normalBias", 1, sunShadow()],
			["blurScale", 10, sunShadow((g) => void (g.usePoissonSampling = true))],
			["filteringQuality", ShadowGenerator.QUALITY_LOW, sunShadow((g) => void (g.usePercentageCloserFiltering = true))],
			["contactHardeningLightSizeUVRatio", 0.5, sunShadow((g) => void (g.useContactHardeningShadow = true))],
			["transparencyShadow", true, glassShadow()],
			["enableSoftTransparentShadow", true, glassShadow((g) => void (g.transparencyShadow = true))],
			["stabilizeCascades", true, shadow(shine, undefined, true)],
			["lambda", 0, shadow(shine, (g) => void Object.assign(g, { autoCalcDepthBounds: false, shadowMaxZ: 1000, lambda: 1 }), true)],
			["penumbraDarkness", 0, shadow(shine, (g) => void (g.usePercentageCloserFiltering = true), true)],
		] as const
	).map(([path, to, build]) => ({ name: `shadow ${path}`, build, path, to, least: 0.02 })),
	{
		name: "shadow of a spot, from a narrower cone",
		build: shadow(spotAbove),
		change: (g: ShadowGenerator) => void ((g.getLight() as SpotLight).shadowAngleScale = 0.1),
		least: 0.1,
	},
	{ name: "shadow map of another size", build: sunShadow(), change: (g: ShadowGenerator) => g.getShadowMap()!.resize(32), least: 0.02 },
	{
		name: "clustered lights end sooner",
		// The lamp hangs at a height of 4 and the top of the box is at 1.7. With a range of 1 the
		// light ends before it reaches either the box or the ground.
		build: (scene) => new ClusteredLightContainer("container", [lamp(scene)], scene),
		path: "maxRange",
		to: 1,
		least: 0.5,
	},
	{
		name: "shadow caster leaves",
		build: sunShadow(),
		// The list is emptied in place and stays the same array, so the change has to be noticed
		// by its content.
		change: (g: ShadowGenerator) => void g.getShadowMap()!.renderList!.splice(0),
		least: 1,
	},
	{
		name: "a sky that casts shadows leaves the scene in the light",
		build: sunShadow((g) => {
			// A box of 100 around everything, seen from within. Taken as an ordinary caster it
			// would stand between the sun and the room and darken the whole ground, but the
			// picture may change by 0.01 at most.
			const sky = MeshBuilder.CreateBox("sky", { size: 100, sideOrientation: Mesh.BACKSIDE }, g.getLight().getScene());
			sky.infiniteDistance = true;
		}),
		change: (g: ShadowGenerator, scene) => void g.addShadowCaster(scene.getMeshByName("sky")!),
		most: 0.01,
	},
	{
		name: "shadow predicate",
		build: sunShadow(),
		// The box is still in the list; a predicate that refuses each mesh must take its shadow
		// away all the same.
		change: (g: ShadowGenerator) => void (g.getShadowMap()!.renderListPredicate = () => false),
		least: 1,
	},
	{
		name: "a light no longer leaves out a mesh, among more than its material takes",
		build: (scene) => {
			const shown = ball(scene);
			// Five faint lamps beside the sun make more lights than the material takes. At an
			// intensity of 0.01 they add next to nothing to the picture themselves.
			for (let count = 0; count < 5; count++) {
				new PointLight("weak", new Vector3(0, 3, -3), scene).intensity = 0.01;
			}
			// The sun starts by leaving the ball out. When that ends, it has to win a place among
			// the lights already there, which its brightness then shows.
			scene.lights[0]!.excludedMeshes.push(shown);
			return scene.lights[0]!;
		},
		change: (light: Light) => void light.excludedMeshes.pop(),
	},
	{
		name: "another light's shadows end",
		build: (scene) => {
			const former = shine(scene);
			// A light without intensity has shadows that can't be seen, so switching it off must
			// leave the picture alone. Should the shadows of the two lights get mixed up, the
			// difference would go above 0.01.
			former.intensity = 0;
			const generator = sunShadow()(scene);
			const other = MeshBuilder.CreateBox("other", { size: 1 }, scene);
			other.position.set(1.5, 1.2, 0);
			new ShadowGenerator(256, former).addShadowCaster(other);
			// The ground casts for the sun alone and the other box for the dark light alone, so
			// the two lights have different lists of casters.
			generator.addShadowCaster(scene.getMeshByName("ground")!);
			return former;
		},
		change: (light: Light) => light.setEnabled(false),
		most: 0.01,
	},
	{ name: "shadow caster moves", build: sunShadow(), change: (_, scene) => void (scene.getMeshByName("box")!.position.x = 2), least: 1 },
	{
		name: "receiveShadows",
		build: sunShadow(),
		change: (_, scene) => void (scene.getMeshByName("ground")!.receiveShadows = false),
		least: 1,
	},
	...(
		[
			["forceWireframe", true],
			["lightsEnabled", false],
			["shadowsEnabled", false],
			["clearColor.r", 1],
			["fogEnabled", false],
			["fogMode", Scene.FOGMODE_EXP2],
			["fogColor.r", 1],
			["fogDensity", 0.5],
			["clipPlane", new Plane(1, 0, 0, 0)],
		] as const
	).map(([path, to]) => ({
		name: `scene ${path}`,
		// Shadows and exponential fog are there from the start, so that the rows that switch them
		// off or change the fog have something to act on. The scene itself is the target.
		build: (scene: Scene) => {
			sunShadow()(scene);
			return Object.assign(scene, { fogMode: Scene.FOGMODE_EXP, fogDensity: 0.1 });
		},
		path,
		to,
		least: 0.5,
	})),
	{
		name: "scene texturesEnabled",
		build: pbr((m, scene) => void (m.albedoTexture = checker(scene))),
		change: (_, scene) => void (scene.texturesEnabled = false),
	},
	{ name: "scene environmentIntensity", build: withSky(), change: (_, scene) => void (scene.environmentIntensity = 0) },
	...(
		[
			["position.x", 1],
			["rotation.y", 0.7],
			["scaling.y", 0.5],
			["visibility", 0.3],
			["isVisible", false],
			["renderOverlay", true],
			["layerMask", 0x10000000],
			["useFlatShading", true],
		] as const
	).map(([path, to]) => ({ name: `mesh ${path}`, build: (scene: Scene) => (path === "rotation.y" ? cube(scene) : ball(scene)), path, to })),
	...(
		[
			["billboardMode", AbstractMesh.BILLBOARDMODE_ALL],
			["infiniteDistance", true],
		] as const
	).map(([path, to]) => ({
		name: `mesh ${path}, seen from aside`,
		build: (scene: Scene) => {
			const mesh = cube(scene);
			scene.activeCamera!.position.set(1, 2, -3);
			return mesh;
		},
		path,
		to,
	})),
	{
		name: "a mirrored mesh keeps its front faces",
		build: cube,
		change: (mesh: Mesh) => mesh.scaling.set(-1, 1, -1),
		most: 0.05,
	},
	{
		name: "a mesh turned inside out shows its back",
		build: cube,
		change: (mesh: Mesh) => void (mesh.sideOrientation = Material.ClockWiseSideOrientation),
	},
	{
		name: "a mesh with geometry of its own looks the same",
		build: cube,
		change: (mesh: Mesh) => {
			// The copy first gets geometry of its own, and then the original goes. What it frees
			// must not be what the copy is drawn from.
			mesh.clone("other")!.makeGeometryUnique();
			mesh.dispose();
		},
		most: 0.05,
	},
	{
		name: "bone",
		// The cube hangs on this one bone with its full weight, so a turn of the bone turns the
		// whole cube.
		build: (scene) => hangOnBone(cube(scene)).skeleton!.bones[0]!,
		path: "rotation.z",
		to: 0.7,
	},
	{
		name: "shape",
		build: (scene) => {
			const mesh = ball(scene);
			const target = MorphTarget.FromMesh(mesh, "tall");
			// Every third number, counted from index 1, is a y. A point (0.6, 0.8, 0) goes to
			// (0.3, 1.2, 0), so at full influence the ball is tall and thin.
			target.positions = target.positions!.map((value, index) => (index % 3 === 1 ? value * 1.5 : value * 0.5));
			mesh.morphTargetManager = new MorphTargetManager(scene);
			mesh.morphTargetManager.addTarget(target);
			return target;
		},
		path: "influence",
		to: 1,
	},
	{
		name: "a scene in the corner leaves the rest as it is",
		build: cube,
		change: (_, scene) => {
			const corner = new Scene(scene.getEngine());
			// With clearing left on, the second scene could wipe the first one, and that is just
			// what the region is there to find out about.
			corner.autoClear = false;
			ball(corner);
			// A quarter of 96 pixels is 24, and the region begins at column 24. It holds nothing
			// that the small view may draw on, so there not a single number may change.
			corner.activeCamera!.viewport = new Viewport(0, 0, 0.25, 0.25);
			scene.onAfterRenderObservable.addOnce(() => corner.render());
			// The second scene goes with the first, or it would stay in the shared engine while
			// later cases run.
			scene.onDisposeObservable.addOnce(() => corner.dispose());
		},
		region: [24, 0, width, height],
		most: 0,
	},
	{
		name: "what moves has smooth edges",
		build: (scene) => {
			const mesh = ball(scene);
			new DefaultRenderingPipeline("DefaultRenderingPipeline", true, scene, scene.cameras).samples = 4;
			return mesh;
		},
		path: "position.x",
		to: 0.5,
	},
	{
		name: "under another scene, what moves leaves nothing behind",
		build: (scene) => {
			const over = new Scene(scene.getEngine());
			over.autoClear = false;
			// The cube is lifted out of sight, so the scene on top adds nothing of its own to the
			// picture. It is just drawn after the first one, without clearing.
			cube(over).position.y = 5;
			scene.onAfterRenderObservable.add(() => over.render());
			scene.onDisposeObservable.addOnce(() => over.dispose());
			// The region lies on the left part of the ball, which uncovers it by moving to the
			// right. If the old picture shone through there, the difference would stay below 20.
			return ball(scene);
		},
		path: "position.x",
		to: 0.5,
		region: [22, 30, 32, 42],
		least: 20,
	},
	{ name: "instance", build: ball, change: (mesh: Mesh) => void mesh.createInstance("copy").position.set(1.5, 0, 0) },
	{ name: "thin instance", build: ball, change: (mesh: Mesh) => void mesh.thinInstanceAdd(Matrix.Translation(1, 1, 0)) },
	{
		name: "shadow of a thin instance",
		build: sunShadow(),
		// Thin instances are drawn in place of the mesh itself. The identity keeps a box where it
		// was, and the second matrix adds one 1.5 to the left, whose shadow is new.
		change: (_, scene) => void (scene.getMeshByName("box") as Mesh).thinInstanceAdd([Matrix.Identity(), Matrix.Translation(-1.5, 0, 0)]),
	},
	{
		name: "logarithmic depth",
		build: (scene) => {
			const camera = look(scene, new Vector3(0, 0, -5000));
			// From 0.001 to 1,000,000 are nine powers of ten. With ordinary depth nearly all the
			// precision is spent close to the camera, and hardly any is left at a distance of
			// 5000.
			[camera.minZ, camera.maxZ] = [0.001, 1_000_000];
			// Each is in front on one side.
			for (const turn of [0, 0.01]) {
				const material = new StandardMaterial("sheet", scene);
				material.emissiveColor = turn > 0 ? red : new Color3(0, 1, 0);
				const sheet = MeshBuilder.CreatePlane("sheet", { size: 2000 }, scene);
				// Turned by 0.01, the second sheet is only about 10 in front of or behind the
				// first at its edges, 1000 from the middle. That is the small gap that depth has
				// to tell apart.
				sheet.rotation.y = turn;
				sheet.material = material;
			}
			return scene.materials.at(-1)!;
		},
		path: "useLogarithmicDepth",
		to: true,
	},
	{
		// So fine that only those in sight are drawn.
		name: "fine instance that comes into sight",
		build: (scene) => {
			// The ball is made for the camera and the sun that come with it, and is hidden so that
			// the picture starts empty.
			ball(scene).setEnabled(false);
			const fine = MeshBuilder.CreateSphere("fine", { diameter: 1, segments: 150 }, scene);
			fine.position.x = 1000;
			// The mesh and its three copies all begin at least 1000 to the side. The first copy,
			// at -1000, is the one that moves to the middle.
			for (const x of [-1000, 2000, 3000]) {
				fine.createInstance("copy").position.x = x;
			}
			return fine.instances[0]!;
		},
		path: "position.x",
		to: 0,
	},
	{
		name: "see-through mesh that is always drawn",
		build: (scene) => {
			look(scene);
			for (const [z, color] of [
				[1, red],
				[0.5, new Color3(0, 1, 0)],
			] as const) {
				const material = Object.assign(new StandardMaterial("glass", scene), { emissiveColor: color, alpha: 0.8 });
				const pane = MeshBuilder.CreatePlane("pane", { size: 1 }, scene);
				pane.position.z = z;
				pane.material = material;
			}
			// The red pane at z = 1 was made first and stands behind the green one at 0.5, as the
			// camera looks from -3. It has to stay behind in both pictures: being always drawn
			// must not put it on top.
			const [far] = scene.meshes;
			far!.alwaysSelectAsActiveMesh = true;
			return far!;
		},
		change: (far: Mesh) => {
			far.alwaysSelectAsActiveMesh = false;
			// Far too small a step to show in the picture.
			far.position.z += 1e-5;
		},
		most: 0.1,
	},
	// What is drawn together must look as if each were drawn by itself.
	...(
		[
			["shapes in many colours", (scene) => crowd(scene)],
			["see-through shapes in front of each other", (scene) => crowd(scene, 0.5)],
			["see-through shapes of different surfaces", (scene) => crowd(scene, 0.5, true)],
			["characters", characters],
		] as [string, (scene: Scene) => void][]
	).map(([name, make]) => ({
		name: `${name}, drawn one by one`,
		build: (scene: Scene) => {
			make(scene);
			return scene;
		},
		change: ({ meshes }: Scene) => {
			for (const [index, mesh] of meshes.entries()) {
				// Gives each mesh a bit of its own, 1, 2, 4 and so on, so that no two have the
				// same mask and they can't be put into one group. They have to stay visible with
				// these masks, as the picture must remain the same.
				mesh.layerMask = 2 ** index;
			}
		},
		most: 0.01,
	})),
	...["shapes", "see-through shapes"].map((name, index) => ({
		name: `one of many ${name} changes its colour`,
		// `crowd` returns its materials as an array, so the path begins with an index: 3 is the
		// fourth shape.
		build: (scene: Scene) => crowd(scene, index === 0 ? 1 : 0.5),
		path: "3.diffuseColor",
		to: new Color3(0, 0, 1),
		least: 0.2,
	})),
	{
		name: "a see-through mesh comes to the front",
		build: (scene) => crowd(scene, 0.7),
		// The last shape goes from z = 0 to -2, while the others lie between 0 and 4. It becomes
		// the nearest to the camera at -4, so the order from back to front has to be found anew.
		change: (_, scene) => void (scene.meshes.at(-1)!.position.z = -2),
		least: 0.2,
	},
	{
		name: "level of detail",
		build: ball,
		// The camera is 3 away and the level begins at 1, so the box takes the place of the ball
		// at once.
		change: (mesh: Mesh, scene) => void mesh.addLODLevel(1, MeshBuilder.CreateBox("far", { size: 1 }, scene)),
	},
	{ name: "parts of a mesh", build: cube, change: paintParts },
	{
		name: "highlights without any sharpness aren't there",
		build: standard((m) => void Object.assign(m, { specularPower: 0, specularColor: Color3.Black() })),
		path: "specularColor",
		to: new Color3(1, 1, 1),
		most: 0.1,
	},
	{
		name: "the fourth number of vertex colours",
		build: pbr((m) => void (m.transparencyMode = PBRMaterial.PBRMATERIAL_ALPHABLEND)),
		change: (_, scene) => {
			const [mesh] = scene.meshes as Mesh[]; // the ball
			// White with an alpha of 0.2 at each vertex. White leaves the surface's colour as it
			// is, so what shows comes from the fourth number.
			const colors = Float32Array.from({ length: mesh!.getTotalVertices() * 4 }, (_, index) => (index % 4 === 3 ? 0.2 : 1));
			mesh!.setVerticesData("color", colors);
		},
	},
	{
		name: "what stands behind glass in a scene without surroundings",
		build: pbr((m, scene) => {
			m.subSurface.isRefractionEnabled = true;
			const behind = MeshBuilder.CreateBox("behind", { size: 1 }, scene);
			behind.position.z = 2;
			behind.material = Object.assign(new StandardMaterial("red", scene), { emissiveColor: red });
		}),
		change: (_, scene) => void (scene.getMeshByName("behind")!.isVisible = false),
	},
	{
		name: "the clear colour behind glass",
		build: pbr((m, scene) => {
			m.subSurface.isRefractionEnabled = true;
			// The region is the middle of the ball and leaves out the background beside it. What
			// changes there can only be seen through the glass.
			scene.clearColor.set(0, 0, 0.5, 1);
		}),
		change: (_, scene) => void scene.clearColor.set(0.9, 0, 0, 1),
		region: [40, 24, 56, 40],
		least: 50,
	},
	{
		name: "light from all around, on faces without a normal",
		build: (scene) => {
			const mesh = ball(scene);
			// All normals are zero, which have no direction and can't be brought to a length of 1.
			// The light from around must give such faces a proper brightness even so, which has to
			// fall by 5 or more when it goes out.
			mesh.setVerticesData("normal", new Float32Array(mesh.getTotalVertices() * 3));
			scene.lights[0]!.setEnabled(false);
			return new HemisphericLight("sky", new Vector3(0, 1, 0), scene);
		},
		path: "intensity",
		to: 0,
		least: 5,
	},
	{
		name: "a see-through mesh that shows both sides, with its triangles in another order",
		build: pbr((m) => void Object.assign(m, { alpha: 0.6, backFaceCulling: false, separateCullingPass: true })),
		change: (_, scene) => {
			const [mesh] = scene.meshes as Mesh[]; // the ball
			const indices = [...mesh!.getIndices()!];
			// Whole triangles change places, three indices at a time, so each keeps its winding
			// and still faces the same way. The order of drawing is turned round, and the mesh
			// must look the same.
			const triangles = Array.from({ length: indices.length / 3 }, (_, index) => indices.slice(index * 3, index * 3 + 3));
			mesh!.setIndices(triangles.reverse().flat());
		},
		most: 0.05,
	},
	{
		name: "fewer parts of a mesh",
		build: cube,
		change: (mesh: Mesh) => {
			mesh.subMeshes = [];
			// Indices 0 to 17 are half of the cube's 36, so three of its six sides remain.
			new SubMesh(0, 0, 24, 0, 18, mesh);
		},
	},
	{
		name: "a mesh gets its first shape",
		build: (scene) => {
			const mesh = ball(scene);
			mesh.morphTargetManager = new MorphTargetManager(scene);
			// The manager is there from the start but empty. The first shape comes later, already
			// at full influence, and halves the ball.
			return mesh;
		},
		change: (mesh: Mesh) => {
			const target = MorphTarget.FromMesh(mesh, "small");
			target.positions = target.positions!.map((value) => value / 2);
			target.influence = 1;
			mesh.morphTargetManager!.addTarget(target);
		},
	},
	{
		name: "a material takes fewer lights",
		build: standard((_, scene) => void new PointLight("second", new Vector3(0, 0, -3), scene)),
		path: "maxSimultaneousLights",
		to: 1,
	},
	{
		name: "lines fade",
		build: (scene) => {
			look(scene);
			return MeshBuilder.CreateLines("lines", { points: [new Vector3(-1, 0, 0), new Vector3(1, 0, 0), new Vector3(-1, 0.5, 0)] }, scene);
		},
		path: "alpha",
		to: 0.2,
		least: 0.2,
	},
	{
		name: "edges of triangles",
		build: pbr((m) => void (m.unlit = true)),
		change: (material: PBRMaterial) => void new MeshDebugPlugin(material),
	},
	{ name: "selection outline", build: ball, change: (mesh: Mesh, scene) => new SelectionOutlineLayer("outline", scene).addSelection(mesh) },
	{
		name: "lines",
		build: ball,
		// At z = -1.2 the line runs just in front of the ball, whose nearest point is at -1.
		change: (_, scene) => void MeshBuilder.CreateLines("l", { points: [new Vector3(-1, 0.5, -1.2), new Vector3(1, 0.5, -1.2)] }, scene),
		least: 0.2,
	},
	{
		name: "vertices",
		build: ball,
		change: (mesh: Mesh) =>
			void mesh.updateVerticesData(
				"position",
				mesh.getVerticesData("position")!.map((value) => value / 2),
			),
	},
	{
		name: "other camera",
		build: cube,
		change: (_, scene) => void (scene.activeCamera = new ArcRotateCamera("orbit", 1, 1, 5, Vector3.Zero(), scene)),
	},
];

/** Shapes that overlap, each with a material of its own; `isMixed`: every second one has a picture. */
function crowd(scene: Scene, alpha = 1, isMixed = false): StandardMaterial[] {
	look(scene, new Vector3(0.5, 1, -4));
	shine(scene);
	return [0, 1, 2, 3, 4, 5].map((index) => {
		// Six shapes over three kinds make two of each, so that there is something to draw
		// together.
		const make = [
			() => MeshBuilder.CreateBox("box", { size: 1 }, scene),
			() => MeshBuilder.CreateSphere("ball", { diameter: 1.2, segments: 6 }, scene),
			() => MeshBuilder.CreateCylinder("pipe", { height: 1.5, diameter: 0.7, tessellation: 7 }, scene),
		][index % 3]!;
		const mesh = make();
		// From -1 to 1 in steps of 0.4 across, alternating between 0 and 0.4 in height, and 0, 2,
		// 4, 1, 3, 0 in depth. The shapes overlap, and the order in which they are made isn't the
		// order of their distance.
		mesh.position.set(index * 0.4 - 1, (index % 2) * 0.4, (index * 2) % 5);
		const material = new StandardMaterial("paint", scene);
		material.diffuseColor = new Color3(index % 2, index / 6, 1 - index / 6);
		material.alpha = alpha;
		material.diffuseTexture = isMixed && index % 2 === 0 ? checker(scene, [255, 128, 255, 255], [90, 90, 255, 255]) : null;
		mesh.material = material;
		return material;
	});
}

/** Boxes that hang on bones of their own, each in another pose. */
function characters(scene: Scene): void {
	look(scene);
	shine(scene);
	for (const turn of [0.2, 0.7, 1.2]) {
		const mesh = hangOnBone(MeshBuilder.CreateBox("box", { size: 0.7 }, scene));
		// The turns 0.2, 0.7 and 1.2 place the boxes at -1, 0 and 1, next to each other.
		mesh.position.x = turn * 2 - 1.4;
		// A second bone that no vertex hangs on, since `hangOnBone` gives the whole weight to the
		// first.
		new Bone("more", mesh.skeleton!);
		mesh.skeleton!.bones[0]!.rotation.z = turn;
	}
}

function hangOnBone(mesh: Mesh): Mesh {
	// Four indices and four weights for each vertex. The indices are all 0 and only the first
	// weight is 1, so each vertex follows the first bone alone and the weights add up to 1.
	const count = mesh.getTotalVertices() * 4;
	mesh.setVerticesData("matricesIndices", new Float32Array(count));
	mesh.setVerticesData(
		"matricesWeights",
		Float32Array.from({ length: count }, (_, index) => (index % 4 === 0 ? 1 : 0)),
	);
	mesh.skeleton = new Skeleton("bones", "bones", mesh.getScene());
	new Bone("bone", mesh.skeleton);
	return mesh;
}

function cube(scene: Scene): Mesh {
	// Seen from the side and a little from above, so that a turn shows, which it wouldn't on a
	// plain ball.
	look(scene, new Vector3(1, 1, -3));
	shine(scene);
	return MeshBuilder.CreateBox("cube", { size: 1.2 }, scene);
}

function paintParts(mesh: Mesh, scene: Scene): void {
	const material = new MultiMaterial("parts", scene);
	// The second part points to an empty place, so this also tries a part without a material.
	material.subMaterials = [new StandardMaterial("plain", scene), null];
	(material.subMaterials[0] as StandardMaterial).diffuseColor = red;
	mesh.material = material;
	mesh.subMeshes = [];
	// Both parts use the 24 vertices of the box and share its 36 indices: 0 to 17 and 18 to 35.
	// Old parts have to be cleared first, or the whole box would be drawn as well.
	new SubMesh(0, 0, 24, 0, 18, mesh);
	new SubMesh(1, 0, 24, 18, 18, mesh);
}

/** The graphics card forgets everything, as when its driver is updated; gives the middle pixel before and after. */
export async function resetCard(): Promise<number[][]> {
	const scene = new Scene(stage.engine);
	// Unlit, so that the pixel is the plain red that the test expects, whatever the lights do.
	ball(scene).material = Object.assign(new PBRMaterial("plain", scene), { unlit: true, albedoColor: red });
	// Row 36, column 48: (36 × 96 + 48) × 4 = 14016 is where the red of the middle pixel is. Three
	// numbers are kept, without alpha.
	const middle = async () => [...(await stage.read(scene)).slice(((height / 2) * width + width / 2) * 4, -1).slice(0, 3)];
	const before = await middle();
	const canvas = stage.engine.getRenderingCanvas() as HTMLCanvasElement; // made in `open`
	// A canvas has one context, so this gives the one that the engine draws with and not a new
	// one.
	const card = canvas.getContext("webgl2")!.getExtension("WEBGL_lose_context")!;
	// It can only come back once everybody has heard of the loss.
	const lost = new Promise((resolve) => canvas.addEventListener("webglcontextlost", () => setTimeout(resolve), { once: true }));
	card.loseContext();
	await lost;
	card.restoreContext();
	let after = await middle();
	// The picture may need a while to come back, so it is drawn again up to 200 times with 20 ms
	// between. If it never matches, the last pixel is returned and the test fails on it.
	for (let tries = 0; tries < 200 && after.join() !== before.join(); tries++) {
		await new Promise((resolve) => setTimeout(resolve, 20));
		after = await middle();
	}
	scene.dispose();
	return [before, after];
}

/** A lamp comes into a scene of several kinds of surfaces while frames run; gives how many pictures in a row differ. */
export async function addLampWhileRunning(): Promise<{ steps: number; isComplete: boolean }> {
	const { pictures, whole } = await changeBalls((scene) => void new PointLight("lamp", new Vector3(0, 2, -3), scene));
	// A step is a picture that differs from the one before it. A light that reached the balls one
	// after the other would make several.
	const steps = pictures.filter((picture, index) => index > 0 && differ(picture, pictures[index - 1]!) > 0.01).length;
	// The last picture must equal the final one, and the first must be clearly different. A lamp
	// that never came on would otherwise count as complete.
	return { steps, isComplete: differ(pictures.at(-1)!, whole) === 0 && differ(pictures[0]!, whole) > 1 };
}

/** How far pictures are from the last one when thin fog goes: the first of them, and the worst of all. */
export async function clearFogWhileRunning(): Promise<{ first: number; worst: number }> {
	const { pictures, whole } = await changeBalls(
		(scene) => void (scene.fogMode = Scene.FOGMODE_NONE),
		(scene) => void Object.assign(scene, { fogMode: Scene.FOGMODE_LINEAR, fogEnd: 100 }),
	);
	const distances = pictures.map((picture) => differ(picture, whole));
	// The first picture was taken before the change, so its distance is that of the full fog. The
	// worst can't be smaller, and is larger if a later picture is farther from the clear one.
	return { first: distances[0]!, worst: Math.max(...distances) };
}

/** Balls that need a shader each, in frame after frame; something changes after the second. */
async function changeBalls(change: (scene: Scene) => void, begin?: (scene: Scene) => void) {
	const { engine, read } = stage;
	const scene = new Scene(engine);
	begin?.(scene);
	look(scene, new Vector3(0, 0, -6));
	shine(scene);
	for (const [index, part] of (["sheen", "clearCoat", "iridescence", "anisotropy"] as const).entries()) {
		const material = new PBRMaterial(part, scene);
		// Each ball switches on another feature, so no two can use the same shader.
		material[part].isEnabled = true;
		const shown = MeshBuilder.CreateSphere(part, { diameter: 1, segments: 8 }, scene);
		shown.position.x = index * 1.2 - 1.8;
		shown.material = material;
	}
	// A first picture that isn't kept, so that the counted frames don't begin with a scene that
	// was never drawn.
	await read(scene);
	const pictures: Uint8ClampedArray[] = [];
	for (let frame = 0; frame < 12; frame++) {
		// Pictures 0 and 1 show the state before, and picture 2 is the first that can show the new
		// one.
		if (frame === 2) {
			change(scene);
		}
		// No render loop runs here, so each frame is begun and ended by hand around its picture.
		engine.beginFrame();
		pictures.push(await read(scene));
		engine.endFrame();
	}
	const whole = await read(scene);
	scene.dispose();
	return { pictures, whole };
}

/**
 * The test gets the names alone and sends them back one at a time, because the cases hold
 * functions, which can't leave the page.
 */
export const caseNames = (): string[] => cases.map(({ name }) => name);

/** Mean difference of the two pictures, of 255, and of two pictures of the same. */
export async function tryCase(name: string): Promise<{ changed: number; still: number; least: number; most: number }> {
	// A case that sets `most` below 255 is one that must look the same, so it needs no difference;
	// otherwise at least 0.5 is asked for. An explicit `least` goes before both.
	const { build, path, to, change, region, most = 255, least = most < 255 ? 0 : 0.5 } = cases.find((row) => row.name === name)!;
	const scene = new Scene(stage.engine);
	try {
		const target = await build(scene);
		const before = await stage.read(scene);
		// Taken before the change, so that it tells what differs by itself, such as a shader or a
		// picture that arrived late.
		const again = await stage.read(scene);
		change ? change(target as never, scene) : SetPropertyByPath(target, path!, to);
		const after = await stage.read(scene);
		return { changed: differ(before, after, region), still: differ(before, again, region), least, most };
	} finally {
		// Runs when building or reading fails too, or the scene would stay in the engine that the
		// next cases share.
		scene.dispose();
	}
}

/** Frames without a new picture after which nothing more will come. */
const quietFrames = 3;

/**
 * Changes the value while frames run, which draw only what has changed. Gives how much the last picture differs from one
 * that is drawn anew; infinite when the pictures never end.
 */
export async function changeWhileRunning(name: string): Promise<number> {
	const { build, path, to, change } = cases.find((row) => row.name === name)!;
	const { engine } = stage;
	const scene = new Scene(engine);
	const drawing = engine.drawing!;
	let shown = new Uint8ClampedArray();
	let [pictures, quiet] = [drawing.pictures, 0];
	// Runs at the end of each frame. A new count of pictures means that something was drawn; it is
	// copied at once, while the canvas still holds it, and the quiet frames are counted from 0
	// again. `isBehind` holds the count at 0 too, as more is still to come.
	const observer = engine.onEndFrameObservable.add(() => {
		quiet++;
		if (drawing.pictures !== pictures) {
			[pictures, quiet] = [drawing.pictures, 0];
			shown = grab(engine.getRenderingCanvas()!);
		} else if (drawing.isBehind) {
			quiet = 0;
		}
	});
	const rest = async () => {
		// Without this the quiet frames from before the change would end the second wait at once,
		// before anything new was drawn.
		quiet = 0;
		// Ends after three quiet frames in a row, or after 300 frames with false, which makes the
		// result infinite. So a scene that never comes to rest fails the case and doesn't hang it.
		for (let frame = 0; frame < 300 && quiet < quietFrames; frame++) {
			await new Promise((resolve) => requestAnimationFrame(resolve));
		}
		return quiet >= quietFrames;
	};
	try {
		const target = await build(scene);
		engine.runRenderLoop(() => scene.render());
		const hasRested = await rest();
		change ? change(target as never, scene) : SetPropertyByPath(target, path!, to);
		const restsAgain = await rest();
		// The loop stops before the picture to compare with is drawn, so that no further frame can
		// replace `shown`.
		engine.stopRenderLoop();
		// Nothing of the former pictures may help with the one to compare with.
		drawing.forgetScene(scene);
		return hasRested && restsAgain ? differ(shown, await stage.read(scene)) : Number.POSITIVE_INFINITY;
	} finally {
		// Stops the loop also when something above failed; it would otherwise go on rendering a
		// scene that is disposed two lines later.
		engine.stopRenderLoop();
		engine.onEndFrameObservable.remove(observer);
		scene.dispose();
	}
}

/**
 * `right` and `bottom` are no longer part of the region: [42, 20, 54, 32] is 12 by 12 pixels. If
 * red alone differs by 3 in each of them, the result is 3 × 144 / (144 × 3) = 1. An empty region
 * would give 0 / 0, which is no number.
 */
function differ(a: Uint8ClampedArray, b: Uint8ClampedArray, [left, top, right, bottom]: Region = [0, 0, width, height]): number {
	let sum = 0;
	for (let y = top; y < bottom; y++) {
		// `at` counts bytes, four to a pixel. For row 20 of that region it runs from (20 × 96 +
		// 42) × 4 = 7848 up to, but not including, 7896.
		for (let at = (y * width + left) * 4; at < (y * width + right) * 4; at++) {
			sum += Math.abs(a[at]! - b[at]!);
		}
	}
	return sum / ((right - left) * (bottom - top) * 3);
}
