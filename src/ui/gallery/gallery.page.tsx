import "../theme.css";
import { Texture } from "korvale";
import { Moon, Sun } from "lucide-react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { clearUndoRedo, onUndoObservable, redo, stack, undo } from "../../tools/undoredo.ts";
import { Button } from "../button.tsx";
import { Toaster, toast } from "../toaster.tsx";
import { ContainerSamples } from "./containers.tsx";
import { ControlSamples } from "./controls.tsx";
import { FieldSamples, light } from "./fields.page.tsx";
import { answers, LayerSamples } from "./layers.tsx";
import { links } from "./slots.page.tsx";

/*
 * Every widget and value field in all its states, for trying and for the page tests. No part of the application.
 *
 *     npx vite, then open /src/ui/gallery/index.html
 */

function Gallery() {
	return (
		<div className="flex min-h-full flex-col gap-3 p-3">
			<header className="flex items-center gap-2">
				<h1 className="grow text-lg font-semibold">Widgets</h1>
				<Button variant="ghost" size="icon" aria-label="Switch theme" onClick={() => document.documentElement.classList.toggle("dark")}>
					<Moon className="dark:hidden" />
					<Sun className="hidden dark:block" />
				</Button>
			</header>
			<div className="flex items-start gap-3">
				<FieldSamples />
				<div className="grow columns-2 gap-3 space-y-3 2xl:columns-3">
					<ControlSamples />
					<LayerSamples />
					<ContainerSamples />
				</div>
			</div>
			<Toaster />
		</div>
	);
}

export function showGallery(): void {
	createRoot(document.getElementById("root")!).render(<Gallery />);
}

/** Its work fails at once, in a page that draws before it does anything else. Resolves when the notice has been there. */
export async function flashNotice(): Promise<void> {
	const { requestAnimationFrame } = window;
	window.requestAnimationFrame = (draw) => {
		queueMicrotask(() => draw(performance.now()));
		return 0;
	};
	toast.dismiss(toast("Importing", { duration: Number.POSITIVE_INFINITY }));
	await new Promise((resolve) => setTimeout(resolve));
	window.requestAnimationFrame = requestAnimationFrame;
}

export function setTheme(theme: "dark" | "light"): void {
	document.documentElement.classList.toggle("dark", theme === "dark");
}

/** The edited object as plain data. */
export const readLight = (): Record<string, unknown> => JSON.parse(JSON.stringify(light));

/** What the slots hold: names, paths and URLs. */
export const readLinks = (): Record<string, unknown> => {
	const { surface, getScene: _getScene, ...slots } = links;
	const values: Record<string, unknown> = { ...slots, albedo: surface.albedoTexture, glow: surface.emissiveColor.asArray().join() };
	const read = (value: unknown) => {
		const named = value as { url?: string; name: string } | string | null;
		return typeof named === "object" ? (named?.url ?? named?.name ?? null) : named;
	};
	return Object.fromEntries(Object.entries(values).map(([key, value]) => [key, read(value)]));
};

/** As textures of imported models are: upside down. */
export function wearMirroredTexture(): void {
	const texture = Texture.CreateFromBase64(
		"data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
		"dot",
		links.getScene(),
	);
	links.surface.albedoTexture = Object.assign(texture, { vScale: -2 });
	showFieldsAgain();
}

export function readScales(): number[] {
	const { uScale, vScale } = links.surface.albedoTexture as Texture; // the one above
	return [uScale, vScale];
}

export const countUndoEntries = (): number => stack.length;

/** As the inspector does after every change from outside. */
export const showFieldsAgain = (): void => flushSync(() => onUndoObservable.notify());

/** What a click would hit before the next frame. */
export function findAfterShowingAgain(x: number, y: number): string | null | undefined {
	showFieldsAgain();
	return document.elementFromPoint(x, y)?.getAttribute("aria-label");
}

export const takeAnswers = (): unknown[] => answers.splice(0);

export { clearUndoRedo, redo, undo };
