/*
 * Reads what the agent is given: JSON files, command-line options and skill folders. Input that
 * doesn't fit ends in an error that names the key, option or skill, rather than being skipped.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { parse } from "yaml";

export const readJson = (path) => JSON.parse(readFileSync(path, "utf8"));

/** Fails for what this version doesn't know. */
export function checkKeys(record, known, place) {
	const unknown = Object.keys(record).filter((key) => !known.includes(key));
	if (unknown.length > 0) {
		throw new Error(`${place} has unknown settings: ${unknown.join(", ")}`);
	}
}

/** Options with their values; `flags` have none. */
export function readOptions(args, withValue, flags) {
	const options = {};
	for (let place = 0; place < args.length; place++) {
		const name = args[place];
		if (flags.includes(name)) {
			options[name] = true;
		} else if (withValue.includes(name) && args[place + 1] !== undefined) {
			// The value is consumed together with its name, and a repeated option collects its
			// values: `--a x --a y` gives `{ "--a": ["x", "y"] }`. A name at the very end has no
			// value and fails below.
			options[name] = [...(options[name] ?? []), args[++place]];
		} else {
			throw new Error(`unknown option '${name}'`);
		}
	}
	return options;
}

/**
 * Numeric collation compares digit groups as numbers, so 1.10.0 is since 1.9.0.
 */
export const isSince = (version, first) => version.localeCompare(first, "en", { numeric: true }) >= 0;

/** A folder for each skill, with a head that names it. */
export function readSkills(folder) {
	return (existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : [])
		.filter((entry) => entry.isDirectory() && !entry.name.startsWith("."))
		.map((entry) => {
			const [, head] = /^---\n([\s\S]*?)\n---\n/.exec(readFileSync(join(folder, entry.name, "SKILL.md"), "utf8")) ?? [];
			const skill = parse(head ?? "");
			// Without a head, `skill` is empty, so the first comparison already fails.
			if (skill?.name !== entry.name || !/^[a-z\d-]{1,64}$/.test(skill.name) || !skill.description || skill.description.length > 1024) {
				throw new Error(`the skill "${entry.name}" has no good head`);
			}
			return skill;
		});
}
