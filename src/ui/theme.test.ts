/*
 * Checks that colours contrast enough with what lies behind them, in both themes. The stylesheet
 * is read as text, its oklch properties are collected by name, and each listed pair is converted
 * to luminances whose ratio must reach the row's minimum.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";

const css = readFileSync(new URL("theme.css", import.meta.url), "utf8");

function readTheme(start: string): Record<string, string> {
	// The line break before the selector and the brace after it keep longer selectors from
	// matching. The block ends at the first closing brace.
	const block = css.slice(css.indexOf(`\n${start} {`)).split("}", 1)[0]!;
	return Object.fromEntries([...block.matchAll(/--([\w-]+): oklch\(([^)]+)\)/g)].map(([, name, value]) => [name, value]));
}

const light = readTheme(":root");
/**
 * As in the cascade, dark keeps the light value of whatever it doesn't redefine.
 */
const themes = { light, dark: { ...light, ...readTheme(".dark") } };

/** How bright a colour is, from black (0) to white (1). */
function measure(colour: string): number {
	// Lightness has to be a plain number such as 0.7, because a percentage would become NaN.
	const [lightness, chroma, hue] = colour.split(" ").map(Number) as [number, number, number];
	const a = chroma * Math.cos((hue * Math.PI) / 180);
	const b = chroma * Math.sin((hue * Math.PI) / 180);
	// Cubing undoes the cube root in Oklab and gives linear values, which the matrix below turns
	// into linear red, green and blue.
	const long = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3;
	const middle = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3;
	const short = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3;
	// Strong colours can lie outside of sRGB, where a channel would be below 0 or above 1.
	const limit = (value: number) => Math.min(1, Math.max(0, value));
	return (
		0.2126 * limit(4.0767416621 * long - 3.3077115913 * middle + 0.2309699292 * short) +
		0.7152 * limit(-1.2684380046 * long + 2.6097574011 * middle - 0.3413193965 * short) +
		0.0722 * limit(-0.0041960863 * long - 0.7034186147 * middle + 1.707614701 * short)
	);
}

test.each(
	(["light", "dark"] as const).flatMap((theme) => [
		{ theme, front: "foreground", backs: ["field", "card", "selection", "selection-idle", "accent"], least: 7 },
		{ theme, front: "muted-foreground", backs: ["background", "card", "popover", "field", "muted"], least: 4.5 },
		// Names of objects with scripts, also in selected rows.
		{ theme, front: "orange", backs: ["card", "selection", "selection-idle", "accent"], least: 4.5 },
		// Of the entries that remove something, also under the pointer.
		{ theme, front: "danger", backs: ["card", "popover", "accent"], least: 4.5 },
		{ theme, front: "primary-foreground", backs: ["primary"], least: 4.5 },
		{ theme, front: "link", backs: ["background", "card", "popover", "field"], least: 4.5 },
		{ theme, front: "input", backs: ["field", "card", "popover"], least: 3 },
	]),
)("$front stands out from what lies behind it in the $theme theme", ({ theme, front, backs, least }) => {
	const colours = themes[theme];
	for (const back of backs) {
		// Sorted, so the ratio is at least 1 whichever colour is brighter. Black and white give
		// 1.05 / 0.05 = 21.
		const [darker, brighter] = [measure(colours[front]!), measure(colours[back]!)].sort((a, b) => a - b) as [number, number];
		expect((brighter + 0.05) / (darker + 0.05), `on ${back}`).toBeGreaterThanOrEqual(least);
	}
});
