// What the image tests draw: spheres, rooms, lights and the like, made anew for each.

import {
	CascadedShadowGenerator,
	Color3,
	CubeTexture,
	DirectionalLight,
	FreeCamera,
	HemisphericLight,
	type Light,
	type Mesh,
	MeshBuilder,
	PBRMaterial,
	PointLight,
	RawTexture,
	type Scene,
	ShadowGenerator,
	SpotLight,
	StandardMaterial,
	Texture,
	Vector3,
} from "../../index.ts";

/**
 * Aims at the origin wherever `from` lies, so callers choose only the place. The camera is
 * returned for further changes, such as the angle that `room` sets.
 */
export function look(scene: Scene, from = new Vector3(0, 0, -3)): FreeCamera {
	const camera = new FreeCamera("camera", from, scene);
	camera.setTarget(Vector3.Zero());
	camera.minZ = 0.1;
	return camera;
}

export function addSun(scene: Scene): DirectionalLight {
	return new DirectionalLight("sun", new Vector3(-0.6, -1, 1), scene);
}

/**
 * The ball has radius 1 around the origin and the camera stands 3 away, so its nearest point is 2
 * away. The sun shines towards -x, -y and +z, and so lights the side that faces the camera, from
 * above.
 */
export function sphere(scene: Scene): Mesh {
	look(scene);
	addSun(scene);
	return MeshBuilder.CreateSphere("ball", { diameter: 2, segments: 16 }, scene);
}

/**
 * Nothing is made until the returned function gets a scene. `prepare` runs once the material is on
 * the ball, so what it sets replaces the grey defaults, and it is awaited so that textures can
 * load first.
 */
export function pbr(prepare?: (material: PBRMaterial, scene: Scene) => void | Promise<void>) {
	return async (scene: Scene) => {
		const material = new PBRMaterial("material", scene);
		material.metallic = 0;
		material.roughness = 0.4;
		material.albedoColor = new Color3(0.4, 0.4, 0.4);
		sphere(scene).material = material;
		await prepare?.(material, scene);
		return material;
	};
}

export function standard(prepare?: (material: StandardMaterial, scene: Scene) => void | Promise<void>) {
	return async (scene: Scene) => {
		const material = new StandardMaterial("material", scene);
		material.diffuseColor = new Color3(0.4, 0.4, 0.4);
		sphere(scene).material = material;
		await prepare?.(material, scene);
		return material;
	};
}

/** Squares in two colours, RGBA. */
export function checker(scene: Scene, one = [255, 255, 255, 255], other = [0, 0, 0, 0]): RawTexture {
	// `index >> 3` is the row. Adding it shifts the pattern by one in each row: 7 + 0 and 8 + 1
	// are both odd, so the end of one row and the start of the next match. Without it, the even
	// width would give stripes.
	const pixels = new Uint8Array(Array.from({ length: 64 }, (_, index) => ((index + (index >> 3)) % 2 ? one : other)).flat());
	return new RawTexture(pixels, 8, 8, scene);
}

/** As from a file. */
export function loadedTexture(scene: Scene): Promise<Texture> {
	const canvas = document.createElement("canvas");
	canvas.width = canvas.height = 8;
	const context = canvas.getContext("2d")!;
	context.fillStyle = "#f80";
	// Fills the left four of eight columns; the right half stays transparent, as a new canvas is.
	context.fillRect(0, 0, 4, 8);
	return new Promise((resolve) => {
		const texture: Texture = new Texture(canvas.toDataURL(), scene, { onLoad: () => resolve(texture) });
	});
}

/**
 * The picture is drawn once and kept as a data URL for later calls, while each call still makes a
 * texture for its own scene.
 */
let skyAddress = "";

export async function sky(scene: Scene): Promise<CubeTexture> {
	if (!skyAddress) {
		const canvas = document.createElement("canvas");
		[canvas.width, canvas.height] = [64, 32];
		const context = canvas.getContext("2d")!;
		// Later entries cover earlier ones: two halves first, then a square over x 40 to 49 and y
		// 4 to 13. Being off centre, it shows whether the sky is turned or mirrored.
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
			onError: (message) => reject(new Error(message)),
		});
	});
}

export const withSky = (more?: (material: PBRMaterial) => void) =>
	pbr(async (material, scene) => {
		// The sky is loaded before `more` runs, and belongs to the scene, not to the material.
		scene.environmentTexture = await sky(scene);
		more?.(material);
	});

/** A ground seen from above at a slant, and something above it. */
export function room(scene: Scene): { ground: Mesh; box: Mesh } {
	look(scene, new Vector3(0, 5, -5)).fov = 0.9;
	const ground = MeshBuilder.CreateGround("ground", { width: 8, height: 8, subdivisions: 1 }, scene);
	const box = MeshBuilder.CreateBox("box", { size: 1 }, scene);
	// The underside is at 1.2 - 0.5 = 0.7, which leaves a gap between the box and the ground.
	box.position.y = 1.2;
	ground.receiveShadows = true;
	return { ground, box };
}

/**
 * `room` adds no light, so the one from `make` is the only one. It is returned with its own type,
 * for tests that change it further.
 */
export const withLight =
	<T extends Light>(make: (scene: Scene) => T) =>
	(scene: Scene): T => {
		room(scene);
		return make(scene);
	};

export const pointLight = withLight((scene) => new PointLight("lamp", new Vector3(0.5, 4, 0), scene));
export const spot = withLight((scene) => new SpotLight("spot", new Vector3(0.5, 4, 0), new Vector3(0, -1, 0), 1.2, 2, scene));
export const fromAbove = withLight((scene) => new HemisphericLight("sky", new Vector3(0, 1, 0), scene));

export const shadow =
	(make: (scene: Scene) => Light, prepare?: (generator: ShadowGenerator) => void, isCascaded = false) =>
	(scene: Scene): ShadowGenerator => {
		const { box } = room(scene);
		// A weak fill from above, so that places in shadow don't turn black.
		new HemisphericLight("sky", new Vector3(0, 1, 0), scene).intensity = 0.2;
		const type = isCascaded ? CascadedShadowGenerator : ShadowGenerator;
		const generator = new type(256, make(scene));
		// Only the box casts; the ground just receives. `prepare` comes after this, so it finds
		// the caster in place.
		generator.addShadowCaster(box);
		prepare?.(generator);
		return generator;
	};

export const sunShadow = (prepare?: (generator: ShadowGenerator) => void) => shadow(addSun, prepare);
/**
 * Makes the light without a room, because `shadow` builds one itself; with `pointLight` there
 * would be two.
 */
export const pointLightAbove = (scene: Scene) => new PointLight("lamp", new Vector3(0.5, 4, 0), scene);
export const spotAbove = (scene: Scene) => new SpotLight("spot", new Vector3(0.5, 4, 0), new Vector3(0, -1, 0), 1.6, 1, scene);

/**
 * One object for all who import it: changing it in place would change it for everyone.
 */
export const red = new Color3(1, 0, 0);

/**
 * Seen from (1, 1, -3), past the half size of 0.6 on each axis, so three faces are in view.
 */
export function cube(scene: Scene): Mesh {
	look(scene, new Vector3(1, 1, -3));
	addSun(scene);
	return MeshBuilder.CreateBox("cube", { size: 1.2 }, scene);
}
