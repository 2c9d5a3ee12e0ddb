import { createHash, randomUUID } from "node:crypto";
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, realpathSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join, relative, sep } from "node:path";

export type SkillOutcome = "installed" | "kept" | "up-to-date" | "updated";

const marker = ".korvale-editor-skill.json";
const description =
	"Installed by the Korvale Editor for the AI assistant. It is updated with the editor as long as the files of the skill are not modified.";

/** Of all files, wherever they lie on whatever system. */
export function getSkillHash(folder: string): string {
	const digest = createHash("sha256");
	const files = readdirSync(folder, { recursive: true, withFileTypes: true })
		.filter((entry) => entry.isFile() && entry.name !== marker)
		.map((entry) => join(entry.parentPath, entry.name))
		.map((path) => ({ path, name: relative(folder, path).replaceAll("\\", "/") }))
		.sort((a, b) => a.name.localeCompare(b.name, "en"));
	for (const { path, name } of files) {
		digest.update(`${name}\0`).update(readFileSync(path)).update("\0");
	}
	return digest.digest("hex");
}

function readMarkedHash(folder: string): unknown {
	try {
		return JSON.parse(readFileSync(join(folder, marker), "utf8")).hash;
	} catch {
		return undefined;
	}
}

/** Whole or not at all: half a skill would count as the user's own. */
function copy(source: string, target: string, hash: string): void {
	const temporary = join(target, "..", `.${randomUUID()}`);
	try {
		cpSync(source, temporary, { recursive: true });
		writeFileSync(join(temporary, marker), JSON.stringify({ hash, description }, null, "\t"));
		rmSync(target, { recursive: true, force: true });
		renameSync(temporary, target);
	} finally {
		rmSync(temporary, { recursive: true, force: true });
	}
}

/** What the user has changed, or made himself, stays as it is. */
export function installAssistantSkill(source: string, target: string): SkillOutcome {
	const hash = getSkillHash(source);
	if (!existsSync(target)) {
		copy(source, target, hash);
		return "installed";
	}
	const marked = readMarkedHash(target);
	if (!marked || getSkillHash(target) !== marked) {
		return "kept";
	}
	if (marked === hash) {
		return "up-to-date";
	}
	copy(source, target, hash);
	return "updated";
}

/** For agents that find skills in the project only. */
export function installAssistantSkillsInProject(plugin: string, projectFolder: string): Record<string, SkillOutcome> {
	const source = join(plugin, "skills");
	if (!existsSync(source)) {
		return {};
	}
	const target = join(projectFolder, ".agents/skills");
	mkdirSync(target, { recursive: true });
	if (!realpathSync(target).startsWith(realpathSync(projectFolder) + sep)) {
		throw new Error('".agents" leads out of the project');
	}
	const skills = readdirSync(source, { withFileTypes: true }).filter((entry) => entry.isDirectory());
	return Object.fromEntries(skills.map(({ name }) => [name, installAssistantSkill(join(source, name), join(target, name))]));
}
