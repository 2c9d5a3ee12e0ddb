import { files, paths } from "desktop-shell/page";

// Files are first written to a hidden path beside their final one:
//
//     .wood.png.1a2b3c4d.tmp    may be incomplete. Single files are always written this way.
//     .wood.png.1a2b3c4d.new    is whole, and about to replace something else.
//
// After a crash, the next opening of the project moves ".new" files to their final paths if these are free, and removes all others.

const nameDraft = (path: string, extension: string) =>
	paths.join(paths.dirname(path), `.${paths.basename(path)}.${crypto.randomUUID().slice(0, 8)}.${extension}`);

/** A path for a file or folder that is still being put together, and will be moved to this one. */
export const getDraftPath = (path: string): string => nameDraft(path, "tmp");

/** Moves a complete draft to its final path, after `setAside` has moved away what was there. */
export async function takePlace(draft: string, path: string, setAside: () => Promise<void>): Promise<void> {
	const whole = nameDraft(path, "new");
	await files.rename(draft, whole);
	try {
		await setAside();
	} catch (error) {
		await files.rename(whole, draft);
		throw error;
	}
	const finish = () => files.rename(whole, path);
	// Programs that look through new files may hold it for a moment.
	await finish()
		.catch(finish)
		.catch(async (error: Error) => {
			// Another application that opens the project may have done it.
			if (await files.exists(whole)) {
				throw new Error(`${error.message}. It will be moved there when the project is opened again`);
			}
		});
}

/** Other programs use such names for files that they still need. Ours contain a number. */
const isDraft = (name: string) => /^\.(.+\.)?[0-9a-f]{8}(-[0-9a-f-]{27})?\.(tmp|new)$/.test(paths.basename(name));

/** Absolute paths. */
async function find(projectFolder: string, ...extensions: string[]): Promise<string[]> {
	const folders = ["assets", "public/scene"].map((name) => paths.join(projectFolder, name));
	const drafts = await Promise.all(folders.map(async (folder) => [folder, await files.findHidden(folder, extensions)] as const));
	return drafts.flatMap(([folder, names]) => names.filter(isDraft).map((name) => paths.join(folder, name)));
}

/** Moves complete drafts to their final paths, if a crash has prevented that. */
export async function finishReplacements(projectFolder: string): Promise<void> {
	for (const whole of await find(projectFolder, ".new")) {
		const [, replaced] = /^\.(.+)\.[0-9a-f]{8}\.new$/.exec(paths.basename(whole)) ?? [];
		if (replaced) {
			const path = paths.join(paths.dirname(whole), replaced);
			// If the path is taken, the old file was never moved away, or another application is about to do it.
			if (!(await files.exists(path))) {
				await files.move(whole, path);
			}
		}
	}
}

/** The size and date of a draft, which change as long as an application is writing it. */
async function look(path: string): Promise<string> {
	const status = await files.stat(path);
	const content = status?.isFolder ? [...(await files.listTree(path))] : [];
	return JSON.stringify([status, content]);
}

/** In milliseconds. */
const silenceTimeout = 10_000;

/** Removes drafts that crashes have left behind, but none that an application is still writing. */
export async function removeDrafts(projectFolder: string, silence = silenceTimeout): Promise<void> {
	const drafts = await find(projectFolder, ".tmp", ".new");
	if (drafts.length === 0) {
		return;
	}
	const before = await Promise.all(drafts.map(look));
	await new Promise((resolve) => setTimeout(resolve, silence));
	const after = await Promise.all(drafts.map(look));
	for (const path of drafts.filter((_, index) => before[index] === after[index])) {
		await files.removeTree(path, projectFolder);
	}
}
