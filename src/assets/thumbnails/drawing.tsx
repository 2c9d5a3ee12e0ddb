import { files } from "desktop-shell/page";
import { Image } from "lucide-react";
import { useLoaded } from "../../ui/use-loaded.ts";
import type { AssetProps } from "../kind.ts";
import { ImageThumbnail, icon } from "./icons.tsx";

/** Without any of these, a drawing repeats nothing. Entities may hide the others. */
const repeating = /use\b|url\(|&|data:image\/svg/i;

/** An element that shows a whole drawing of its own. That isn't looked through. */
const embedded = '[*|href^="data:image/svg" i]';

/**
 * A style sheet can give a mask to all elements of a class. This copies such values into attributes of the elements. Returns false if
 * it can't tell which elements have them: variables and conditions hide that.
 */
function noteStyles(drawing: Document): boolean {
	const sheets = [...drawing.querySelectorAll("style")].map(({ textContent }) => {
		const sheet = new CSSStyleSheet();
		sheet.replaceSync(textContent);
		return sheet;
	});
	const rules = sheets.flatMap(({ cssRules }) => [...cssRules]).filter(({ cssText }) => /url\("?#/.test(cssText));
	for (const [index, rule] of rules.entries()) {
		if (!(rule instanceof CSSStyleRule) || rule.cssRules.length > 0 || /--[^:]+:[^;]*url\(/.test(rule.cssText)) {
			return false;
		}
		for (const element of drawing.querySelectorAll(rule.selectorText)) {
			element.setAttribute(`rule-${index}`, rule.style.cssText);
		}
	}
	return true;
}

/** Itself, all in it, and what is repeated there: by `<use>`, as a mask, as a pattern. */
function countDrawn(element: Element, counts: Map<Element, number>): number {
	const known = counts.get(element);
	if (known !== undefined) {
		return known;
	}
	// One that repeats itself isn't drawn.
	counts.set(element, 0);
	const names = [...element.attributes].flatMap(({ value }) => value.match(/(?<=#)[^"')\s]+/g) ?? []);
	// Names may have a "%" that escapes nothing.
	const ids = names.map((name) => name.replace(/(%[\da-f]{2})+/gi, decodeURIComponent));
	const repeated = ids.map((id) => element.ownerDocument.getElementById(id));
	const parts = [...element.children, ...repeated.filter((part) => part !== null)];
	const count = parts.reduce((sum, part) => sum + countDrawn(part, counts), 1);
	counts.set(element, count);
	return count;
}

/** A few lines that repeat each other can make billions of elements, and the window would wait until they are drawn. */
async function isQuicklyDrawn(path: string): Promise<boolean> {
	const text = await files.readText(path);
	// Two bytes for each letter would hide what it says.
	if (text.includes("\0")) {
		return false;
	}
	if (!repeating.test(text)) {
		return true;
	}
	const drawing = new DOMParser().parseFromString(text, "image/svg+xml");
	if (drawing.querySelector(embedded) || !noteStyles(drawing)) {
		return false;
	}
	// Large drawings repeat a gradient or a letter with most of their elements.
	return countDrawn(drawing.documentElement, new Map()) < 5000 + 10 * drawing.getElementsByTagName("*").length;
}

const HeavyThumbnail = icon(Image);

export function DrawingThumbnail(asset: AssetProps) {
	const isQuick = useLoaded(asset.path, isQuicklyDrawn);
	if (isQuick === undefined) {
		return null;
	}
	return isQuick ? <ImageThumbnail {...asset} /> : <HeavyThumbnail {...asset} />;
}
