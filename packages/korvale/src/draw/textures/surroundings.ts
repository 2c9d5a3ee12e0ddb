/*
 * Turns a panorama into a texture for reflections and keeps the result until the panorama is
 * disposed or everything is. Entries are keyed by the texture object, so a second request returns
 * the same result without drawing, even if the pixels have changed since. One generator, made at
 * the first new panorama, serves them all.
 */
import { PMREMGenerator, type RenderTarget, type Texture, type WebGPURenderer } from "three/webgpu";

export interface BlurredSurroundings {
	/** A cube whose smaller pictures show the surroundings as rougher surfaces reflect them. */
	texture: Texture;
	/** Number of its roughest picture. */
	lastLevel: number;
}

interface Entry {
	target: RenderTarget;
	blurred: BlurredSurroundings;
	onDispose: () => void;
}

/** Prepares panoramas for reflections on surfaces of any roughness: once each. */
export class Surroundings {
	private readonly renderer: WebGPURenderer;
	private readonly prepared = new Map<Texture, Entry>();
	private generator: PMREMGenerator | null = null;

	constructor(renderer: WebGPURenderer) {
		this.renderer = renderer;
	}

	get(panorama: Texture): BlurredSurroundings {
		const known = this.prepared.get(panorama);
		if (known) {
			return known.blurred;
		}
		this.generator ??= new PMREMGenerator(this.renderer);
		// The generator draws with the same renderer, so the clearing flags are put back
		// afterwards.
		const { autoClear, autoClearColor } = this.renderer;
		this.renderer.autoClear = this.renderer.autoClearColor = true;
		const target = this.generator.fromEquirectangular(panorama);
		Object.assign(this.renderer, { autoClear, autoClearColor });
		const onDispose = () => this.forget(panorama);
		panorama.addEventListener("dispose", onDispose);
		// Seven mip levels give 6; a texture without a list of them gives 0.
		const levels = (target.texture as { mipmaps?: unknown[] | null }).mipmaps;
		const blurred = { texture: target.texture, lastLevel: (levels?.length ?? 1) - 1 };
		this.prepared.set(panorama, { target, blurred, onDispose });
		return blurred;
	}

	private forget(panorama: Texture): void {
		const entry = this.prepared.get(panorama);
		if (entry) {
			// `dispose` comes here too, and then the panorama may live on: it must not keep a
			// listener that holds this object.
			panorama.removeEventListener("dispose", entry.onDispose);
			entry.target.dispose();
			this.prepared.delete(panorama);
		}
	}

	dispose(): void {
		for (const panorama of [...this.prepared.keys()]) {
			this.forget(panorama);
		}
		this.generator?.dispose();
		this.generator = null;
	}
}
