/*
 * Checks which of several overlapping buttons, or the scene behind them, hears a tap. Each
 * interface is drawn once by hand so that its controls have places, and then taps are sent
 * straight to the scene's tap handling with the pointer set beforehand.
 */
import { NullEngine, Scene } from "korvale";
import { expect, test } from "vitest";
import { tap } from "../../korvale/src/scene/scenePointer.ts";
import { AdvancedDynamicTexture } from "./advancedDynamicTexture.ts";
import { Button } from "./controls/button.ts";
import { Container } from "./controls/container.ts";
import type { CanvasContext } from "./controls/control.ts";

/**
 * Stands in for a canvas: any method can be called and does nothing, writes are dropped, and
 * `globalAlpha` stays a number.
 */
const context = new Proxy({ globalAlpha: 1 }, { get: (_, name) => (name === "globalAlpha" ? 1 : () => {}), set: () => true });

test("a tap on a button reaches neither the scene nor what is behind the button, and one on a dialog no button behind it", () => {
	const scene = new Scene(new NullEngine());
	const heard: string[] = [];
	scene.onPointerTapObservable.add(() => heard.push("scene"));
	const open = (name: string, left: number, background: string) => {
		const { root } = AdvancedDynamicTexture.CreateFullscreenUI(name, true, scene);
		const panel = root.add(Object.assign(new Container(), { horizontalAlignment: "left", left, width: 100, height: 100, background }));
		const button = panel.add(Object.assign(new Button(name), { horizontalAlignment: "left", width: 50, height: 100 }));
		button.onClickObservable.add(() => heard.push(name));
		root.draw(context as unknown as CanvasContext, { left: 0, top: 0, width: 300, height: 100 });
		return panel;
	};
	open("menu", 60, "");
	const dialog = open("dialog", 0, "white");
	const tapAt = (x: number) => {
		Object.assign(scene, { pointerX: x, pointerY: 50 });
		tap(scene, {} as PointerEvent);
		// Emptying the list gives each tap only its own listeners.
		return heard.splice(0);
	};
	// The dialog spans 0 to 100 with its button up to 50; the menu's button spans 60 to 110. So 70
	// meets the dialog's white panel, and 105 lies just past it.
	expect([10, 70, 105, 200].map(tapAt)).toEqual([["dialog"], ["scene"], ["menu"], ["scene"]]);
	dialog.background = "";
	expect(tapAt(70)).toEqual(["menu"]);
});
