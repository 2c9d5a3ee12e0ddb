import type { Scene } from "../../scene/index.ts";
import type { SeenValues } from "../seenValues.ts";
import { colorToLinear, type SceneLook } from "../surface/surfaceReader.ts";
import { sceneRows, ValueTable } from "../valueTable.ts";

/** What all surfaces of a scene share: fog, ambient light, the clip plane. */
export class SceneUniforms {
	private readonly values = new ValueTable(sceneRows);

	constructor() {
		this.values.take();
	}

	update(scene: Scene, look: SceneLook): void {
		const { values } = this;
		look.texturesEnabled = scene.texturesEnabled;
		look.environment = scene.environmentTexture;
		look.environmentStrength = scene.environmentIntensity * scene.iblIntensity;
		look.hasFog = scene.fogEnabled && scene.fogMode !== 0; // Scene.FOGMODE_NONE
		look.isClipped = scene.clipPlane !== null;
		look.isWireframe = scene.forceWireframe;
		look.hasLogarithmicDepth = [scene.materials, scene.spriteManagers, scene.particleSystems].some((list) =>
			list.some(({ useLogarithmicDepth }) => useLogarithmicDepth),
		);

		const { fogColor, ambientColor, clipPlane } = scene;
		if (ambientColor.r + ambientColor.g + ambientColor.b > 0) {
			look.lightFlags.set("ambientLight", true);
		}
		values.write(
			0,
			"fog",
			colorToLinear(fogColor.r),
			colorToLinear(fogColor.g),
			colorToLinear(fogColor.b),
			look.hasFog ? scene.fogMode : 0,
		);
		// Without fog its density is zero also for surfaces that still wait for their shader without it.
		values.write(0, "fogRange", scene.fogStart, scene.fogEnd, look.hasFog ? scene.fogDensity : 0, 0);
		values.write(0, "ambient", colorToLinear(ambientColor.r), colorToLinear(ambientColor.g), colorToLinear(ambientColor.b), 0);
		if (clipPlane) {
			const { normal, d } = clipPlane;
			values.write(0, "clipPlane", normal.x, normal.y, -normal.z, d);
		}
	}

	/** Tells whether nothing has to be done while these values stay the same. */
	isIdle(scene: Scene, seen: SeenValues): boolean {
		seen.seeColor(scene.ambientColor);
		seen.seeColor(scene.fogColor);
		for (const material of scene.materials) {
			seen.see(material, "useLogarithmicDepth");
		}
		return scene.clipPlane === null;
	}

	bind(): void {
		this.values.bind();
	}

	dispose(): void {
		this.values.dispose();
	}
}
