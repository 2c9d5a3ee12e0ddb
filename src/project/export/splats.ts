/*
 * Stores the data behind splat part proxies as binary files. Live parts are matched to the scene's
 * mesh records by id, and each leads to the base mesh that holds the data. Several parts may share
 * a base, so `references` keeps the paths from the first part for the later ones.
 */
import { type FileInfo, files, paths } from "desktop-shell/page";
import { type GaussianSplattingMesh, GaussianSplattingPartProxyMesh, type PlainRecord, type Scene } from "korvale";
import { listShown } from "../../tools/scene/contents.ts";
import { nameOfId } from "./geometries.ts";

/**
 * Writes the data of each splat mesh into the exported scene's folder, and lets the records refer to these files. Returns their
 * names. A failure doesn't stop the others.
 */
export async function writeSplats(
	scene: Scene,
	record: PlainRecord,
	folder: string,
	present: ReadonlyMap<string, FileInfo>,
	onFailure: (meshName: string, error: unknown) => void,
): Promise<Set<string>> {
	const written = new Set<string>();
	const write = async (name: string, content: Uint8Array) => {
		// The data of splats never change.
		if (present.get(name)?.size !== content.length) {
			await files.write(paths.join(folder, name), content);
		}
		// Names count even if the write was skipped, so the result also covers files that were
		// already up to date.
		written.add(name);
		return `${paths.basename(folder)}/${name}`;
	};
	const references = new Map<GaussianSplattingMesh, PlainRecord>();
	const parts = new Map(
		listShown(scene, "meshes")
			.filter((mesh) => mesh instanceof GaussianSplattingPartProxyMesh)
			.map((part) => [part.id, part]),
	);
	for (const entry of record.meshes as PlainRecord[]) {
		const part = parts.get(entry.id);
		const splats = part?.baseGaussianSplattingMesh;
		if (!splats?.splatsData) {
			continue;
		}
		if (!references.has(splats)) {
			// Set before writing: if that fails, later parts of this base find the empty entry, so
			// they neither try again nor report the failure twice.
			references.set(splats, {});
			const id = nameOfId(splats.id);
			const harmonics = (splats.shData ?? []).map((content, index) => [`${id}-sh${index}.korvalebinarysplatshdata`, content] as const);
			try {
				const splatDataPath = await write(`${id}.korvalebinarysplatdata`, splats.splatsData);
				const shDataPaths = await Promise.all(harmonics.map(([name, content]) => write(name, content)));
				references.set(splats, { splatDataPath, shDataPaths });
			} catch (error) {
				onFailure(part!.name, error);
			}
		}
		// After a failure this adds nothing, and the record stays without paths.
		Object.assign(entry, references.get(splats));
	}
	return written;
}
