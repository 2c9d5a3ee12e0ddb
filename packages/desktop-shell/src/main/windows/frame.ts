import type { Devtools } from "../browser/devtools.ts";

interface Bounds {
	left?: number;
	top?: number;
	width?: number;
	height?: number;
	windowState?: "normal" | "minimized" | "maximized" | "fullscreen";
}

/** Size, position and state of a window on the screen. */
export class Frame {
	private windowId: Promise<number> | undefined;

	constructor(private readonly devtools: Devtools) {}

	attach(targetId: string): void {
		this.windowId = this.devtools.send<{ windowId: number }>("Browser.getWindowForTarget", { targetId }).then(({ windowId }) => windowId);
		this.windowId.catch(() => {});
	}

	/** Some window managers refuse a size or a state. The window then stays as it is. */
	async set(bounds: Bounds): Promise<void> {
		const windowId = await this.windowId?.catch(() => undefined);
		await this.devtools.send("Browser.setWindowBounds", { windowId, bounds }).catch(() => {});
	}

	private async get(): Promise<Bounds> {
		const windowId = await this.windowId?.catch(() => undefined);
		return this.devtools.send<{ bounds: Bounds }>("Browser.getWindowBounds", { windowId }).then(
			({ bounds }) => bounds,
			() => ({}),
		);
	}

	async isMinimized(): Promise<boolean> {
		return (await this.get()).windowState === "minimized";
	}

	async isMaximized(): Promise<boolean> {
		return (await this.get()).windowState === "maximized";
	}

	minimize(): Promise<void> {
		return this.set({ windowState: "minimized" });
	}

	maximize(): Promise<void> {
		return this.set({ windowState: "maximized" });
	}

	restore(): Promise<void> {
		return this.set({ windowState: "normal" });
	}
}
