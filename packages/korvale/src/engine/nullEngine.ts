import { Engine } from "./engine.ts";

/** An engine for scenes that are never drawn: in tests, in tools, and in windows that only edit assets. */
export class NullEngine extends Engine {
	constructor(options: { renderWidth?: number; renderHeight?: number } = {}) {
		super(null);
		this.setSize(options.renderWidth ?? 512, options.renderHeight ?? 256);
	}

	override getClassName(): string {
		return "NullEngine";
	}

	override async initialize(): Promise<void> {}
}
