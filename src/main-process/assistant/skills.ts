import { createHash, randomUUID } from "node:crypto";
import {
	cpSync,
	existsSync,
	lstatSync,
	mkdirSync,
	readdirSync,
	readFileSync,
	readlinkSync,
	realpathSync,
	renameSync,
	rmSync,
	writeFileSync,
} from "node:fs";
import { basename, dirname, join, relative, sep } from "node:path";

export type SkillOutcome = "installed" | "kept" | "up-to-date" | "updated";

const marker = ".korvale-editor-skill.json";
const description =
	"Installed by the Korvale Editor for the AI assistant. It is updated with the editor as long as the files of the skill are not modified.";

/** A digest of all files, independent of their folder and system. */
export function getSkillHash(folder: string): string {
	const digest = createHash("sha256");
	const files = readdirSync(folder, { recursive: true, withFileTypes: true })
		.filter((entry) => !entry.isDirectory() && entry.name !== marker)
		.map((entry) => ({ isLink: entry.isSymbolicLink(), path: join(entry.parentPath, entry.name) }))
		.map((file) => ({ ...file, name: relative(folder, file.path).replaceAll("\\", "/") }))
		.sort((a, b) => a.name.localeCompare(b.name, "en"));
	for (const { path, name, isLink } of files) {
		digest
			.update(`${name}\0`)
			.update(isLink ? readlinkSync(path) : readFileSync(path))
			.update("\0");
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

/** Where a skill is copied to before it is renamed. Agents ignore hidden folders. */
const temporaryPrefix = ".korvale-editor-";

/** Copies a skill completely or not at all: half of one would be taken for the user's own. */
function copy(source: string, target: string, hash: string): void {
	const beside = join(dirname(target), `${temporaryPrefix}${basename(target)}-${randomUUID()}`);
	const [next, previous] = [`${beside}-new`, `${beside}-old`];
	try {
		cpSync(source, next, { recursive: true });
		writeFileSync(join(next, marker), JSON.stringify({ hash, description }, null, "\t"));
		if (existsSync(target)) {
			renameSync(target, previous);
		}
		renameSync(next, target);
	} finally {
		rmSync(next, { recursive: true, force: true });
		rmSync(previous, { recursive: true, force: true });
	}
}

/** Skills that users have changed or written themselves stay as they are. */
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

/** The first part of the path that exists. */
const findExisting = (path: string): string => (lstatSync(path, { throwIfNoEntry: false }) ? path : findExisting(dirname(path)));

/** For an agent that finds skills only in a folder of the project. */
export function installAssistantSkillsInProject(plugin: string, projectFolder: string, skillsFolder: string): Record<string, SkillOutcome> {
	const source = join(plugin, "skills");
	if (!existsSync(source)) {
		return {};
	}
	const target = join(projectFolder, skillsFolder);
	// Checked before anything is created there.
	if (!`${realpathSync(findExisting(target))}${sep}`.startsWith(realpathSync(projectFolder) + sep)) {
		throw new Error(`"${skillsFolder}" leads out of the project.`);
	}
	mkdirSync(target, { recursive: true });
	for (const name of readdirSync(target).filter((name) => name.startsWith(temporaryPrefix))) {
		// Left by an application that was killed while copying.
		rmSync(join(target, name), { recursive: true, force: true });
	}
	const skills = readdirSync(source, { withFileTypes: true }).filter((entry) => entry.isDirectory());
	return Object.fromEntries(skills.map(({ name }) => [name, installAssistantSkill(join(source, name), join(target, name))]));
}
