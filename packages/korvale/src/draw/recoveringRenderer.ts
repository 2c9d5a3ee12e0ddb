/*
 * Passes calls on to a `ThreeRenderer` that can be replaced while callers keep the same object.
 * Everything turns on `current`, which is null until `start` has finished, after a loss and after
 * `dispose`. In that time drawing calls do nothing and getters give substitute answers. Size and
 * timing are kept here as well, since each newly opened renderer has to be told them again.
 */
import type { Camera } from "../cameras/index.ts";
import type { Renderer } from "../engine/renderer.ts";
import type { Material } from "../materials/index.ts";
import type { AbstractMesh } from "../meshes/index.ts";
import { TellProblem } from "../misc/problems.ts";
import type { Scene } from "../scene/index.ts";
import type { ThreeRenderer } from "./threeRenderer.ts";

/**
 * A GPU can lose all of its data, for instance when a driver is updated or a laptop wakes up. The live objects still exist, so
 * everything is uploaded again as soon as the GPU is back. Until then the last frame stays visible.
 */
export class RecoveringRenderer implements Renderer {
	/**
	 * Called anew after a loss, so it has to open another renderer each time. The callback it gets
	 * leads to `restart`.
	 */
	private readonly open: (onLost: () => void) => Promise<ThreeRenderer>;
	private current: ThreeRenderer | null = null;
	contextLosses = 0;
	private size = { width: 1, height: 1 };
	private isTimed = false;
	private isDisposed = false;

	constructor(open: (onLost: () => void) => Promise<ThreeRenderer>) {
		this.open = open;
	}

	async start(): Promise<void> {
		const opened = await this.open(() => this.restart());
		// `dispose` may have come during the wait, when `current` was null and it had nothing to
		// release. Without this check the new renderer would stay alive with no owner.
		if (this.isDisposed) {
			opened.dispose();
			return;
		}
		this.current = opened;
		opened.setSize(this.size.width, this.size.height);
		opened.measureGpuTime = this.isTimed;
	}

	private restart(): void {
		const lost = this.current;
		// A second report of the same loss ends here, as does one after `dispose`, so a loss is
		// counted and answered once.
		if (!lost) {
			return;
		}
		// Cleared before the old renderer is disposed of: should that report a loss again, the
		// check above stops it.
		this.current = null;
		this.contextLosses++;
		console.warn("The GPU was reset. All scenes are uploaded again.");
		lost.dispose(false);
		// Nobody waits for this. If it fails, `current` stays null and later calls to `render` do
		// nothing; there is no second attempt.
		this.start().catch((error) => TellProblem("error", "The GPU didn't recover after a reset, so nothing can be drawn any more.", error));
	}

	/** The renderer of three.js, for tests that read what it draws. */
	get renderer() {
		return this.current?.renderer;
	}

	get isLost(): boolean {
		return this.current === null;
	}

	get capabilities(): Renderer["capabilities"] {
		// These values may differ once a renderer is open, so an answer from before then shouldn't
		// be kept.
		return this.current?.capabilities ?? { maxTextureSize: 4096, textureFormats: [] };
	}

	get drawCalls(): number {
		return this.current?.drawCalls ?? 0;
	}

	/**
	 * Falls to 0 during a loss, so a difference taken across one can be negative.
	 */
	get frameCount(): number {
		return this.current?.frameCount ?? 0;
	}

	get isWhole(): boolean {
		return this.current?.isWhole ?? false;
	}

	get isBehind(): boolean {
		// True while nothing is open, unlike the other flags of its kind, so that whoever waits
		// for the renderer to catch up goes on waiting.
		return this.current?.isBehind ?? true;
	}

	get isBusy(): boolean {
		return this.current?.isBusy ?? false;
	}

	get isDozing(): boolean {
		return this.current?.isDozing ?? false;
	}

	get gpuFrameTime(): number | null {
		return this.current?.gpuFrameTime ?? null;
	}

	get measureGpuTime(): boolean {
		return this.isTimed;
	}

	set measureGpuTime(value: boolean) {
		this.isTimed = value;
		if (this.current) {
			this.current.measureGpuTime = value;
		}
	}

	setSize(width: number, height: number): void {
		this.size = { width, height };
		this.current?.setSize(width, height);
	}

	render(scene: Scene, camera: Camera): void {
		this.current?.render(scene, camera);
	}

	async compile(material: Material, mesh: AbstractMesh): Promise<void> {
		// Also resolves when nothing is open, so its end doesn't prove that anything was compiled.
		await this.current?.compile(material, mesh);
	}

	async prepare(scene: Scene): Promise<void> {
		await this.current?.prepare(scene);
	}

	isHoldingLights(scene: Scene): boolean {
		return this.current?.isHoldingLights(scene) ?? false;
	}

	isAccumulating(scene: Scene): boolean {
		return this.current?.isAccumulating(scene) ?? false;
	}

	holdVelocity(scene: Scene, isKept: boolean): void {
		this.current?.holdVelocity(scene, isKept);
	}

	async unpack(bytes: ArrayBuffer): Promise<void> {
		await this.current?.unpack(bytes);
	}

	beginView(canvas: HTMLCanvasElement | OffscreenCanvas): void {
		this.current?.beginView(canvas);
	}

	finishView(): void {
		this.current?.finishView();
	}

	endView(): void {
		this.current?.endView();
	}

	forgetScene(scene: Scene): void {
		this.current?.forgetScene(scene);
	}

	wipeCaches(): void {
		this.current?.wipeCaches();
	}

	dispose(): void {
		this.isDisposed = true;
		this.current?.dispose();
		// A loss reported later finds null and opens nothing, and a second `dispose` has no
		// effect.
		this.current = null;
	}
}
