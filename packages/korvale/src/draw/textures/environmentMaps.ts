import {
	CubeRenderTarget,
	LinearMipmapLinearFilter,
	PMREMGenerator,
	type RenderTarget,
	type Texture,
	type WebGPURenderer,
} from "three/webgpu";

export interface PrefilteredEnvironment {
	/** A cube map whose mip levels show the environment as rougher surfaces reflect it. */
	texture: Texture;
	/** Index of its roughest mip level. */
	lastLevel: number;
}

const quickSize = 128;

interface Entry {
	target: RenderTarget;
	blurred: PrefilteredEnvironment;
	onDispose: () => void;
}

/** Prefilters panoramas for reflections on surfaces of any roughness: once each. */
export class EnvironmentMaps {
	private readonly renderer: WebGPURenderer;
	private readonly prepared = new Map<Texture, Entry>();
	private readonly isQuick: boolean;
	private generator: PMREMGenerator | null = null;

	/** `isQuick`: mip levels are only made smaller, where exact ones would block the page for seconds. */
	constructor(renderer: WebGPURenderer, isQuick: boolean) {
		this.renderer = renderer;
		this.isQuick = isQuick;
	}

	get(panorama: Texture): PrefilteredEnvironment {
		const known = this.prepared.get(panorama);
		if (known) {
			return known.blurred;
		}
		const { autoClear, autoClearColor } = this.renderer;
		this.renderer.autoClear = this.renderer.autoClearColor = true;
		const target = this.isQuick ? this.shrink(panorama) : this.blur(panorama);
		Object.assign(this.renderer, { autoClear, autoClearColor });
		const onDispose = () => this.forget(panorama);
		panorama.addEventListener("dispose", onDispose);
		const levels = (target.texture as { mipmaps?: unknown[] | null }).mipmaps;
		const blurred = { texture: target.texture, lastLevel: this.isQuick ? Math.log2(quickSize) - 0.5 : (levels?.length ?? 1) - 1 };
		this.prepared.set(panorama, { target, blurred, onDispose });
		return blurred;
	}

	private blur(panorama: Texture): RenderTarget {
		this.generator ??= new PMREMGenerator(this.renderer);
		return this.generator.fromEquirectangular(panorama);
	}

	private shrink(panorama: Texture): RenderTarget {
		const target = new CubeRenderTarget(quickSize);
		const { minFilter } = panorama;
		// The cube map takes over the filter of its source.
		panorama.minFilter = LinearMipmapLinearFilter;
		target.fromEquirectangularTexture(this.renderer, panorama);
		panorama.minFilter = minFilter;
		return target;
	}

	private forget(panorama: Texture): void {
		const entry = this.prepared.get(panorama);
		if (entry) {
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
