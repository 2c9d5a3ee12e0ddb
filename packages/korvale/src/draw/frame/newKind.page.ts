// A kind of object that the engine doesn't know, and a step that changes the finished image, as somebody would add them.

import { HalfFloatType, Mesh, MeshBasicNodeMaterial, NodeMaterial, PlaneGeometry, QuadMesh, RenderTarget } from "three/webgpu";
import { FreeCamera, Scene, Vector3 } from "../../index.ts";
import { openTestEngine } from "../testEngine.page.ts";
import { asNode, tsl } from "../tsl.ts";
import { renderables } from "./renderables.ts";
import { renderSteps } from "./renderSteps.ts";
import type { Renderable, RenderStep, RenderView, SceneContext } from "./renderView.ts";
import type { ViewSnapshot } from "./viewSnapshot.ts";

const [width, height] = [64, 64];

/** A green sign at the position that the scene's metadata say. */
class Sign implements Renderable {
	readonly drawn = new Mesh(new PlaneGeometry(1, 1), new MeshBasicNodeMaterial({ color: 0x00ff00 }));

	update({ scene }: RenderView): void {
		this.drawn.position.x = Number(scene.metadata?.["place"]);
		this.drawn.updateMatrixWorld();
	}

	dispose(): void {
		this.drawn.geometry.dispose();
		this.drawn.material.dispose();
	}
}

/** Swaps red and green of all that was drawn before it. */
class Swap implements RenderStep {
	private readonly target = new RenderTarget(1, 1, { type: HalfFloatType });
	private readonly material = new NodeMaterial();
	private readonly quad = new QuadMesh(this.material);

	constructor(private readonly context: SceneContext) {
		const { r, g, b } = tsl.texture(this.target.texture, tsl.screenUV);
		this.material.fragmentNode = asNode(tsl.vec4(g, r, b, 1));
	}

	describe({ scene }: RenderView, snapshot: ViewSnapshot): void {
		snapshot.add(scene.metadata?.["isSwapped"] ? 1 : 0);
	}

	isNeeded({ scene }: RenderView): boolean {
		return scene.metadata?.["isSwapped"] === true;
	}

	source({ width, height }: RenderView): RenderTarget {
		this.target.setSize(width, height);
		return this.target;
	}

	draw(): void {
		this.quad.render(this.context.shared.renderer);
	}

	dispose(): void {
		this.target.dispose();
		this.material.dispose();
	}
}

/** Gives the middle pixel with the sign there, with it elsewhere, and swapped; and how many frames rest and change bring. */
export async function drawSign() {
	renderables.push(() => new Sign());
	renderSteps.push((context) => new Swap(context));
	const { engine, read } = (await openTestEngine(false, width, height))!; // WebGL is offered everywhere
	const scene = new Scene(engine);
	scene.clearColor.set(0, 0, 0, 1);
	const camera = new FreeCamera("camera", new Vector3(0, 0, -1), scene);
	camera.minZ = 0.1;
	const metadata: Record<string, unknown> = { place: 0, isSwapped: false };
	scene.metadata = metadata;
	const middle = async () => [...(await read(scene)).slice((height / 2) * width * 4 + width * 2).slice(0, 3)];
	const there = await middle();
	metadata["isSwapped"] = true;
	const swapped = await middle();
	metadata["place"] = 5;
	const away = await middle();

	const renderer = engine.renderer!;
	const countFrames = async () => {
		const before = renderer.frameCount;
		// On a busy machine a frame takes longer.
		for (let frame = 0; frame < 5 || renderer.isBehind; frame++) {
			await new Promise((resolve) => requestAnimationFrame(resolve));
		}
		return renderer.frameCount - before;
	};
	engine.runRenderLoop(() => scene.render());
	await countFrames();
	const atRest = await countFrames();
	metadata["place"] = 0;
	const afterMove = await countFrames();
	engine.dispose();
	return { there, swapped, away, atRest, afterMove };
}
