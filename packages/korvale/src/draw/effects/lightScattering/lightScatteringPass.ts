/*
 * Draws light shafts in three steps: the emitter's visible part goes into a lent target, a
 * half-size pass smears it along lines through the emitter's middle, and a last pass adds the
 * result to the frame. The middle is found first, because without a mesh, or with the middle
 * behind the camera, the frame's colour stays as it is. Both full-screen passes read the same
 * `source` input, so it must be set anew between them.
 */
import { Vector2, Vector4 } from "three/webgpu";
import type { AbstractMesh } from "../../../meshes/index.ts";
import type { VolumetricLightScatteringPostProcess } from "../../../postProcesses/index.ts";
import { drawToTarget } from "../../drawToTarget.ts";
import type { SceneContext } from "../../frame/renderView.ts";
import { MeshList } from "../../scene/meshList.ts";
import { OverrideMeshes } from "../../scene/overrideMeshes.ts";
import { tsl, type Value } from "../../tsl.ts";
import type { EffectComposer } from "../effectComposer.ts";
import type { EffectPass } from "../effectPass.ts";
import { FullScreenPass, inputTexture, passUv } from "../fullScreenPass.ts";
import { EmitterMaterial, showEmittersIn } from "./emitterMaterial.ts";

const { vec3, vec4, float, int, Loop } = tsl;

/** Rays are soft: half the frame's size is enough for them. Of the emitter a coarse outline would show in them. */
const scale = 0.5;

/**
 * Scratch value for `findMiddle`, shared by all instances: nothing may rely on it after that call.
 */
const point = new Vector4();

/** Light shafts: smears the visible part of the emitter away from its middle. */
export class LightScatteringPass implements EffectPass<VolumetricLightScatteringPostProcess> {
	private readonly emitter = new MeshList();
	private readonly overrides = new OverrideMeshes((surface) => new EmitterMaterial(surface));
	private readonly input = inputTexture();
	private readonly source = inputTexture();
	private readonly middle = new Vector2();
	private readonly settings = {
		middle: tsl.uniform(this.middle, "vec2"),
		samples: tsl.uniform(1, "int"),
		density: tsl.uniform(1, "float"),
		decay: tsl.uniform(1, "float"),
		strength: tsl.uniform(1, "float"),
	};
	private readonly rays = new FullScreenPass("rays", () => this.accumulate());
	private readonly added = new FullScreenPass("addRays", () => {
		const behind = this.input.sample(passUv).toVar();
		// Only colour is added; alpha stays that of the frame.
		return vec4(behind.rgb.add(this.source.sample(passUv).rgb), behind.a);
	});

	constructor(private readonly context: SceneContext) {}

	draw(effect: VolumetricLightScatteringPostProcess, composer: EffectComposer): void {
		const { mesh } = effect;
		if (!mesh || !this.findMiddle(effect, mesh, composer)) {
			return;
		}
		const { settings } = this;
		// At least 1, as the shader divides by it.
		settings.samples.value = Math.min(500, Math.max(1, Math.round(effect.samples)));
		// A negative density turns the steps round, so they lead away from the middle.
		settings.density.value = effect.density * (effect.invert ? -1 : 1);
		settings.decay.value = Math.max(0, effect.decay);
		settings.strength.value = Math.max(0, effect.weight * effect.exposure);
		const emitter = this.drawEmitter(mesh, composer);
		this.source.value = emitter.texture;
		const rays = composer.render(this.rays, composer.lend(scale));
		this.input.value = composer.color;
		// Only now, since the rays were made from the emitter in this same input.
		this.source.value = rays.texture;
		composer.apply(this.added);
		composer.giveBack(emitter);
		// Not before `apply`, which reads the rays while it draws into another lent target.
		composer.giveBack(rays);
	}

	/** Tells whether the middle of the rays lies before the camera. */
	private findMiddle(
		{ useCustomMeshPosition, customMeshPosition }: VolumetricLightScatteringPostProcess,
		mesh: AbstractMesh,
		composer: EffectComposer,
	) {
		const { drawnCamera } = composer.view;
		const { x, y, z } = useCustomMeshPosition ? customMeshPosition : mesh.getBoundingInfo().boundingSphere.centerWorld;
		// The scene's z axis points the other way than that of the drawn camera, which looks along
		// negative z.
		point.set(x, y, -z, 1).applyMatrix4(drawnCamera.matrixWorldInverse);
		// Read before the projection overwrites z.
		const isBefore = point.z < 0;
		point.applyMatrix4(drawnCamera.projectionMatrix);
		// From clip space to texture coordinates, with y downwards: x and y of 1 at w 2 give 0.75
		// and 0.25.
		this.middle.set(point.x / point.w / 2 + 0.5, 0.5 - point.y / point.w / 2);
		return isBefore;
	}

	private drawEmitter(mesh: AbstractMesh, composer: EffectComposer) {
		const { renderer } = this.context.shared;
		const { drawnCamera } = composer.view;
		this.emitter.set([mesh]);
		this.overrides.collect(this.context.meshes.groups, this.emitter, () => true);
		showEmittersIn(composer.color);
		const target = composer.lend();
		drawToTarget(renderer, target, () => renderer.render(this.overrides.drawn, drawnCamera));
		return target;
	}

	private accumulate(): Value {
		const { middle, samples, density, decay, strength } = this.settings;
		// With density 1 and 4 samples, a pixel at 0.9 and a middle at 0.5 give steps of 0.1:
		// about 0.9, 0.8, 0.7 and 0.6 are read.
		const step = passUv.sub(middle).mul(density).div(float(samples)).toVar();
		const noise = tsl.dot(tsl.screenCoordinate.xy, tsl.vec2(0.06711056, 0.00583715)).fract().mul(52.9829189).fract();
		// Starts up to one step further along, differently for each pixel, so that few samples
		// don't show as bands.
		const at = passUv.sub(step.mul(noise)).toVar();
		const total = vec3(0).toVar();
		const rest = float(1).toVar();
		Loop({ start: int(0), end: samples, type: "int" }, () => {
			// Beyond the frame's edge nothing is known of the emitter, so those samples add no
			// light.
			const isInside = at.x.greaterThan(0).and(at.x.lessThan(1), at.y.greaterThan(0), at.y.lessThan(1));
			total.addAssign(isInside.select(this.source.sample(at).rgb, vec3(0)).mul(rest));
			// After the sample is added, so the first counts fully: a decay of 0.5 weighs them 1,
			// 0.5, 0.25.
			rest.mulAssign(decay);
			at.subAssign(step);
		});
		return vec4(total.mul(strength), 1);
	}

	dispose(): void {
		this.overrides.dispose();
		this.rays.dispose();
		this.added.dispose();
	}
}
