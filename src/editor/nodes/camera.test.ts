/*
 * Checks without a browser that saving a new pan speed keeps the keys that another window has
 * stored, even when this camera took its own from the keyboard layout.
 */
import { NullEngine, Scene, Vector3 } from "korvale";
import { expect, test, vi } from "vitest";
import { EditorCamera, flightKeys } from "./camera.ts";

test("on a French keyboard, a new pan speed leaves the keys that another window has chosen since", async () => {
	const stored = new Map<string, string>();
	vi.stubGlobal("localStorage", {
		getItem: (key: string) => stored.get(key) ?? null,
		setItem: (key: string, value: string) => stored.set(key, value),
	});
	vi.stubGlobal("navigator", { keyboard: { getLayoutMap: async () => new Map([["KeyW", "z"]]) } });
	const camera = new EditorCamera("camera", Vector3.Zero(), new Scene(new NullEngine()));
	camera.configureFromPreferences();
	// The layout arrives asynchronously and must also count as applied. Otherwise Z would look
	// like a change made here, and saving would overwrite the stored 70.
	await vi.waitFor(() => expect(camera.keysUp).toEqual(["Z".charCodeAt(0)]));

	const chosen = Object.fromEntries(Object.keys(flightKeys).map((name) => [name, [70]]));
	localStorage.setItem("editor-camera-controls", JSON.stringify(chosen));
	camera.panSensitivityMultiplier = 7;
	camera.saveToPreferences();
	expect(JSON.parse(localStorage.getItem("editor-camera-controls")!)).toEqual({ ...chosen, panSensitivityMultiplier: 7 });
});
