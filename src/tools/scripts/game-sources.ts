import { files, paths } from "desktop-shell/page";
import { fileUrl } from "desktop-shell/urls";
import { escapePattern } from "../escape-pattern.ts";
import { isError } from "../reason.ts";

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

/** Tells the locations of a compiled game and its workers as its maker knows them: "src/door.ts:12" for "…/script.cjs:1344:11". */
export class GameSources {
	private readonly _maps = new Map<string, SourceMap>();
	private readonly _known = new Map<string, string>();
	private readonly _folder: string;
	private readonly _locations: RegExp;

	constructor(
		private readonly _projectFolder: string,
		readonly compiledPath: string,
	) {
		this._folder = paths.dirname(compiledPath);
		this._locations = new RegExp(`${escapePattern(this._folder)}/[^\n:]+:\\d+:\\d+`, "g");
	}

	/** A call stack, or any other text, with the sources' own lines and without those of the editor, which say nothing to its reader. */
	name(text: string): string {
		// Workers know their files by URLs.
		const lines = text.replaceAll(location.origin + fileUrl(this._folder), () => this._folder).split("\n");
		return lines
			.filter((line) => !isEditorLine(line))
			.join("\n")
			.replace(this._locations, (place) => this._find(place));
	}

	/** Where in the project's own code an error began; nothing when that was elsewhere. */
	findStart(error: unknown): string | undefined {
		if (!isError(error)) {
			return undefined;
		}
		const places = error.stack?.match(this._locations) ?? [];
		return (
			this.findStart(error.cause) ?? places.map((place) => this._find(place)).find((location) => !location.startsWith("node_modules/"))
		);
	}

	private _find(place: string): string {
		const known = this._known.get(place) ?? this._look(place);
		this._known.set(place, known);
		return known;
	}

	private _look(place: string): string {
		const [, compiled, line, column] = /^(.*):(\d+):(\d+)$/.exec(place) as string[] as [string, string, string, string]; // see `_locations`
		try {
			const map = this._maps.get(compiled) ?? (JSON.parse(files.readTextSync(`${compiled}.map`)) as SourceMap); // the bundler's
			this._maps.set(compiled, map);
			const found = findSourceLine(map, Number(line) - 1, Number(column) - 1);
			if (found) {
				const source = paths.join(paths.dirname(compiled), map.sources[found.source]!);
				return `${paths.relative(this._projectFolder, source)}:${found.line + 1}`;
			}
		} catch {
			// Without the map the compiled file has to do.
		}
		return place;
	}
}
