// Helpers for viewers of single models: a camera that shows everything, a light, and a ground.

import { ArcRotateCamera } from "../cameras/arcRotateCamera.ts";
import { DirectionalLight } from "../lights/directionalLight.ts";
import { HemisphericLight } from "../lights/hemisphericLight.ts";
import { ShadowGenerator } from "../lights/shadowGenerator.ts";
import { PBRMaterial } from "../materials/pbrMaterial.ts";
import { Color3 } from "../maths/color.ts";
import { Vector3 } from "../maths/vector3.ts";
import { MeshBuilder } from "../meshes/builders/meshBuilder.ts";
import type { AbstractMesh, Mesh } from "../meshes/index.ts";
import { InstancedMesh } from "../meshes/instancedMesh.ts";
import { Tools } from "../misc/tools.ts";
import type { BaseTexture } from "../textures/index.ts";
import { RawTexture } from "../textures/rawTexture.ts";
import type { Scene } from "./scene.ts";
import { sceneServices } from "./services.ts";
import { TransformNode } from "./transformNode.ts";

interface Extent {
	center: Vector3;
	/** The radius of a sphere around everything. */
	radius: number;
	/**
	 * The lowest y in world space, where the ground is laid.
	 */
	bottom: number;
}

/**
 * Nodes without geometry and disabled meshes have nothing to show. Skyboxes are centred on the
 * camera, and their size would push it far away from the real content.
 */
function isContent(mesh: AbstractMesh): boolean {
	return mesh.getTotalVertices() > 0 && mesh.isEnabled() && !mesh.infiniteDistance;
}

/** The bounding box of the scene's meshes; a unit sphere when there are none. */
function measureContent(scene: Scene): Extent {
	const boxes = scene.meshes.filter(isContent).map((mesh) => mesh.getBoundingInfo().boundingBox);
	if (boxes.length === 0) {
		return { center: Vector3.Zero(), radius: 1, bottom: -1 };
	}
	// Without a start value, reduce throws on an empty list, so the early return above has to
	// stay.
	const minimum = boxes.map((box) => box.minimumWorld).reduce(Vector3.Minimize);
	const maximum = boxes.map((box) => box.maximumWorld).reduce(Vector3.Maximize);
	// Half the diagonal of the box: a cube of size 10 at the origin gives 17.32 / 2 = 8.66.
	// Content that is a single point would give 0 and put the camera inside it, so 1 is used
	// instead.
	return { center: Vector3.Lerp(minimum, maximum, 0.5), radius: Vector3.Distance(minimum, maximum) / 2 || 1, bottom: minimum.y };
}

/**
 * Replaces the active camera, which is disposed, but adds a light only to a scene that has none.
 */
function createDefaultCameraAndLight(scene: Scene): void {
	const { center, radius } = measureContent(scene);
	scene.activeCamera?.dispose();
	// The radius of 1 is provisional, because the fitting distance depends on this camera's own
	// field of view and aspect ratio.
	const camera = new ArcRotateCamera("default camera", -Math.PI / 2, Math.PI / 2, 1, center, scene, false);
	scene.activeCamera = camera;
	// The smaller side of the view counts.
	const narrow = Math.atan(Math.tan(camera.fov / 2) * Math.min(1, scene.getEngine().getAspectRatio(camera)));
	// A sphere touches the edges of the view at radius / sin(half angle); the tangent would bring
	// the camera too close. With a fov of 0.8 and a square view, that is 2.57 radii, or 2.70 with
	// the margin of 5%. At an aspect ratio of 1/3 it becomes 7.53.
	camera.radius = (radius / Math.sin(narrow)) * 1.05;
	camera.lowerRadiusLimit = radius * 0.01;
	// The limits grow with the content, so models in any unit work. The far one also has to hold
	// the default backdrop, whose corners are about 87 radii away.
	camera.minZ = radius * 0.01;
	camera.maxZ = radius * 1000;
	camera.speed = radius;
	camera.attachControl(true);
	if (scene.lights.length === 0) {
		const light = new HemisphericLight("default light", Vector3.Up(), scene);
		light.groundColor = new Color3(0.4, 0.4, 0.4);
		light.intensity = 0.7;
	}
}

/**
 * Each flag defaults to true. Shadow and mirror have no effect without the ground.
 */
export interface DefaultEnvironmentOptions {
	createSkybox?: boolean;
	createGround?: boolean;
	/** Objects cast shadows on the ground. */
	enableGroundShadow?: boolean;
	/** The ground shows a faint reflection. */
	enableGroundMirror?: boolean;
	color?: Color3;
}

/** A plain room around the content: a backdrop, and a ground with shadows and reflections. */
function createDefaultEnvironment(scene: Scene, options: DefaultEnvironmentOptions = {}) {
	const { createSkybox = true, createGround = true, enableGroundShadow = true, enableGroundMirror = true } = options;
	const { color = new Color3(0.35, 0.38, 0.42) } = options;
	// Collected and measured before anything is added, otherwise the new ground would count as
	// content, and be mirrored and cast shadows itself.
	const content = scene.meshes.filter(isContent);
	const extent = measureContent(scene);
	const skybox = createSkybox ? makeBackdrop(scene, extent, color) : null;
	const ground = createGround ? makeGround(scene, extent, color) : null;
	const sun = ground && enableGroundShadow ? makeSun(scene, extent, content) : null;
	const reflection = ground && enableGroundMirror ? makeReflection(scene, ground, content) : null;
	return {
		skybox,
		ground,
		dispose() {
			// The second argument also disposes the material and its textures, which were made for
			// this room alone.
			skybox?.dispose(false, true);
			ground?.dispose(false, true);
			sun?.dispose();
			reflection?.dispose();
		},
	};
}

function makeBackdrop(scene: Scene, { radius }: Extent, color: Color3): Mesh {
	// Centred on the camera, so its walls stay 50 radii away wherever the camera goes.
	const skybox = MeshBuilder.CreateBox("default backdrop", { size: radius * 100, sideOrientation: 1 }, scene);
	const material = new PBRMaterial("default backdrop", scene);
	material.unlit = true;
	material.albedoColor = color;
	skybox.material = material;
	skybox.infiniteDistance = true;
	skybox.isPickable = false;
	return skybox;
}

function makeGround(scene: Scene, { center, radius, bottom }: Extent, color: Color3): Mesh {
	const ground = MeshBuilder.CreateGround("default ground", { width: radius * 12, height: radius * 12, subdivisions: 1 }, scene);
	const material = new PBRMaterial("default ground", scene);
	material.metallic = 0;
	material.roughness = 0.6;
	material.albedoColor = color;
	material.opacityTexture = makeFadingDisc(scene);
	material.transparencyMode = PBRMaterial.PBRMATERIAL_ALPHABLEND;
	material.useRadianceOverAlpha = material.useSpecularOverAlpha = false;
	ground.material = material;
	// Slightly below the content, to avoid flickering.
	ground.position.set(center.x, bottom - radius * 0.002, center.z);
	ground.receiveShadows = true;
	ground.isPickable = false;
	return ground;
}

/** Fades the edge of the ground into the backdrop. */
function makeFadingDisc(scene: Scene): RawTexture {
	const size = 64;
	// White everywhere; the loop below writes only the alpha bytes.
	const pixels = new Uint8Array(size * size * 4).fill(255);
	for (let pixel = 0; pixel < size * size; pixel++) {
		const [x, y] = [(pixel % size) + 0.5, Math.floor(pixel / size) + 0.5];
		const distance = Math.hypot(x / size - 0.5, y / size - 0.5) * 2;
		// Opaque up to a distance of 0.27, half transparent at 0.6 and gone from 0.93. So it ends
		// before the border of the texture at 1, and the square ground looks round.
		pixels[pixel * 4 + 3] = 255 * Tools.Clamp(1.4 - distance * 1.5);
	}
	return new RawTexture(pixels, size, size, scene, { name: "default ground", samplingMode: RawTexture.BILINEAR_SAMPLINGMODE });
}

/** Copies of the content, mirrored below a half-transparent ground. They follow all movements. */
function makeReflection(scene: Scene, ground: Mesh, content: AbstractMesh[]): TransformNode {
	const mirror = new TransformNode("default reflection", scene);
	mirror.scaling.y = -1;
	// Together with the negative scaling, this maps a height y to 2 * ground - y. With the ground
	// at -5, a point at 1 appears at -11.
	mirror.position.y = 2 * ground.position.y;
	ground.material!.alpha = 0.85;
	const copies = content.map((mesh) => {
		// Instances can't be made from an instance, so its source mesh is used.
		const copy = (mesh instanceof InstancedMesh ? mesh.sourceMesh : (mesh as Mesh)).createInstance(`${mesh.name} reflection`);
		copy.parent = mirror;
		copy.isPickable = false;
		copy.doNotSerialize = true;
		copy.reservedDataStore = { hidden: true };
		// The copy keeps its own transform at identity, so its world matrix is that of the mesh,
		// followed by the mirror.
		copy.setPreTransformMatrix(mesh.getWorldMatrix());
		return { copy, mesh };
	});
	const follow = scene.onBeforeRenderObservable.add(() => {
		for (const { copy, mesh } of copies) {
			// Written in place: the getter returns the copy's own matrix, and nodes with such a
			// matrix are composed anew in each pass.
			copy.getPivotMatrix().copyFrom(mesh.getWorldMatrix());
			copy.setEnabled(mesh.isEnabled() && !mesh.isDisposed());
		}
	});
	// Disposing the mirror is enough to end the updates, so the room's dispose needn't know of the
	// observer.
	mirror.onDisposeObservable.add(() => scene.onBeforeRenderObservable.remove(follow));
	return mirror;
}

function makeSun(scene: Scene, { center, radius }: Extent, content: AbstractMesh[]): DirectionalLight {
	const sun = new DirectionalLight("default sun", new Vector3(-0.4, -1, 0.5).normalize(), scene);
	sun.intensity = 0.6;
	// Moved back against the light's direction by three radii, so that all of the content lies in
	// front of it.
	sun.position = center.subtract(sun.direction.scale(radius * 3));
	const shadows = new ShadowGenerator(1024, sun);
	shadows.usePercentageCloserFiltering = true;
	for (const mesh of content) {
		shadows.addShadowCaster(mesh, false);
	}
	return sun;
}

export interface DefaultSkyboxOptions {
	size?: number;
	/** From 0 (sharp) to 1. */
	blur?: number;
	/** Also uses the texture to light the scene. */
	setGlobalEnvironment?: boolean;
}

/** Shows an environment texture as the background. */
function createDefaultSkybox(scene: Scene, texture: BaseTexture, options: DefaultSkyboxOptions = {}): Mesh {
	const { size = 10000, blur = 0, setGlobalEnvironment = true } = options;
	const skybox = MeshBuilder.CreateBox("default skybox", { size, sideOrientation: 1 }, scene);
	const material = new PBRMaterial("default skybox", scene);
	// A copy, because the mode set below would otherwise change the caller's texture, which may
	// also light the scene. If there is no copy, the sky has no texture.
	const skyTexture = texture.clone();
	if (skyTexture) {
		skyTexture.coordinatesMode = 5; // skybox: sampled in viewing direction
	}
	material.reflectionTexture = skyTexture;
	// Blur is the opposite of smoothness: 0 gives 1, a sharp picture, and 0.3 gives 0.7.
	material.microSurface = 1 - blur;
	material.disableLighting = true;
	material.fogEnabled = false; // it would hide the whole sky
	material.backFaceCulling = false;
	skybox.material = material;
	skybox.infiniteDistance = true;
	skybox.isPickable = false;
	if (setGlobalEnvironment) {
		scene.environmentTexture = texture;
	}
	return skybox;
}

// Runs when the module is loaded. Until then, asking for one of these services throws an error.
Object.assign(sceneServices, { createDefaultCameraAndLight, createDefaultEnvironment, createDefaultSkybox });
