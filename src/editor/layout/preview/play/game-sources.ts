import { files, paths } from "desktop-shell/page";
import { isError } from "../../../../tools/reason.ts";

const digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

/** Source maps write numbers in digits of six bits: five count, the highest tells that more follow. The sign comes last. */
function readNumbers(text: string): number[] {
	const numbers: number[] = [];
	let value = 0;
	let shift = 0;
	for (const letter of text) {
		const digit = digits.indexOf(letter);
		value += (digit & 31) << shift;
		shift += 5;
		if (digit < 32) {
			numbers.push(value & 1 ? -(value >> 1) : value >> 1);
			value = 0;
			shift = 0;
		}
	}
	return numbers;
}

interface SourceMap {
	sources: string[];
	mappings: string;
}

/** Source and line, both counted from 0, behind a location in the compiled file. */
function findSourceLine({ mappings }: SourceMap, line: number, column: number): { source: number; line: number } | undefined {
	const at = { source: 0, line: 0 };
	let found: typeof at | undefined;
	for (const [index, segments] of mappings.split(";", line + 1).entries()) {
		let start = 0;
		for (const segment of segments ? segments.split(",") : []) {
			// Each number counts from the one before it.
			const [moved, source = 0, lines = 0] = readNumbers(segment);
			start += moved!;
			at.source += source;
			at.line += lines;
			if (index === line && start <= column) {
				found = { ...at };
			}
		}
	}
	return found;
}

/** Of a call stack. */
const isEditorLine = (line: string) => line.startsWith("    at ") && line.includes(`${location.origin}/`);

/** Tells the locations of a compiled game as its maker knows them: "src/door.ts:12" for "…/script.cjs:1344:11". */
export class GameSources {
	private _map: SourceMap | undefined;
	private readonly _known = new Map<string, string>();

	constructor(
		private readonly _projectFolder: string,
		private readonly _bundlePath: string,
	) {}

	/** A call stack, or any other text, with the sources' own lines and without those of the editor, which say nothing to its reader. */
	name(text: string): string {
		const lines = text.split("\n").filter((line) => !isEditorLine(line));
		const [first, ...others] = lines.join("\n").split(`${this._bundlePath}:`);
		return first + others.map((rest) => rest.replace(/^\d+:\d+/, (place) => this._find(place))).join("");
	}

	/** Where in the project's own code an error began; nothing when that was elsewhere. */
	findStart(error: unknown): string | undefined {
		if (!isError(error)) {
			return undefined;
		}
		const locations = (error.stack ?? "").split(`${this._bundlePath}:`).slice(1);
		return (
			this.findStart(error.cause) ??
			locations.map((rest) => this._find(/^\d+:\d+/.exec(rest)?.[0] ?? "")).find((location) => !location.startsWith("node_modules/"))
		);
	}

	private _find(place: string): string {
		const known = this._known.get(place) ?? this._look(place);
		this._known.set(place, known);
		return known;
	}

	private _look(place: string): string {
		const [line, column] = place.split(":").map((text) => Number(text) - 1);
		try {
			this._map ??= JSON.parse(files.readTextSync(`${this._bundlePath}.map`)) as SourceMap; // the bundler's
			const found = findSourceLine(this._map, line!, column!);
			if (found) {
				const source = paths.join(paths.dirname(this._bundlePath), this._map.sources[found.source]!);
				return `${paths.relative(this._projectFolder, source)}:${found.line + 1}`;
			}
		} catch {
			// Without the map the compiled file has to do.
		}
		return `${this._bundlePath}:${place}`;
	}
}
