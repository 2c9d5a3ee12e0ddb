import { RegisterNodeType } from "../misc/registries.ts";
import type { Node } from "../scene/node.ts";
import type { Scene } from "../scene/scene.ts";
import { Light } from "./light.ts";

const heldLights = Symbol("lights");
const forgetDisposed = Symbol("forget disposed");

/**
 * Contains many small lights, which are drawn together efficiently. The scene's lists and look-ups don't include them, only the
 * container, which is a light itself.
 */
export class ClusteredLightContainer extends Light {
	static override serializedFields = {
		maxRange: "value",
		depthSlices: "value",
		verticalTiles: "value",
		horizontalTiles: "value",
	} as const;

	/** The number of tiles into which the view is divided. For each tile, only the lights that reach it are computed. */
	horizontalTiles = 64;
	verticalTiles = 64;
	depthSlices = 16;
	maxRange = 16383;

	[heldLights]: Light[] = [];

	constructor(name: string, lights: Light[], scene: Scene) {
		super(name, scene);
		for (const light of lights) {
			this.addLight(light);
		}
	}

	override getClassName(): string {
		return "ClusteredLightContainer";
	}

	get lights(): Light[] {
		return this[heldLights];
	}

	/** Only point and spot lights without a shadow or a projected texture. */
	static IsLightSupported(light: Light): boolean {
		const isKindSupported = ["PointLight", "SpotLight"].includes(light.getClassName());
		const { projectionTexture } = light as { projectionTexture?: unknown };
		return isKindSupported && !light.getShadowGenerators() && !projectionTexture;
	}

	/** Lights that can't be added stay as they are. */
	addLight(light: Light): void {
		if (!ClusteredLightContainer.IsLightSupported(light) || this.lights.includes(light)) {
			return;
		}
		this.getScene().removeLight(light);
		this.lights.push(light);
		light.onDisposeObservable.addOnce(this[forgetDisposed]);
	}

	private readonly [forgetDisposed] = (light: Node) => {
		const index = this.lights.indexOf(light as Light); // only lights are observed
		if (index >= 0) {
			this.lights.splice(index, 1);
		}
	};

	/** Moves the light back to the scene. Returns its previous index, or -1. */
	removeLight(light: Light): number {
		const index = this.lights.indexOf(light);
		if (index >= 0) {
			this.lights.splice(index, 1);
			light.onDisposeObservable.remove(this[forgetDisposed]);
			this.getScene().addLight(light);
		}
		return index;
	}

	override dispose(doNotRecurse?: boolean, disposeMaterialAndTextures?: boolean): void {
		for (const light of this.lights.splice(0)) {
			light.dispose(doNotRecurse, disposeMaterialAndTextures);
		}
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
	}
}

RegisterNodeType("ClusteredLightContainer", (name, scene) => new ClusteredLightContainer(name, [], scene));
