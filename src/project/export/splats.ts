import { type FileInfo, files, paths } from "desktop-shell/page";
import { type GaussianSplattingMesh, GaussianSplattingPartProxyMesh, type PlainRecord, type Scene } from "korvale";
import { listShown } from "../../tools/scene/contents.ts";
import { nameOfId } from "./files.ts";

interface ExportedFolder {
	folder: string;
	/** Of the scene. */
	name: string;
	present: ReadonlyMap<string, FileInfo>;
}

/**
 * Writes the data of each splat mesh to a file, to which its record then refers. Returns the names of all these files. A failure
 * doesn't stop the others.
 */
export async function writeSplats(
	scene: Scene,
	record: PlainRecord,
	exported: ExportedFolder,
	onFailure: (meshName: string, error: unknown) => void,
): Promise<Set<string>> {
	const written = new Set<string>();
	const records = new Map<GaussianSplattingMesh, PlainRecord>();
	const parts = new Map(
		listShown(scene, "meshes")
			.filter((mesh) => mesh instanceof GaussianSplattingPartProxyMesh)
			.map((part) => [part.id, part]),
	);
	for (const own of record.meshes as PlainRecord[]) {
		const part = parts.get(own.id);
		const splatMesh = part?.baseGaussianSplattingMesh;
		if (!splatMesh?.splatsData) {
			continue;
		}
		if (!records.has(splatMesh)) {
			try {
				records.set(splatMesh, await writeSplatMesh(splatMesh, exported, written));
			} catch (error) {
				records.set(splatMesh, {});
				onFailure(part!.name, error);
			}
		}
		Object.assign(own, records.get(splatMesh));
	}
	return written;
}

/** Returns where its record finds the splats. */
async function writeSplatMesh(
	splatMesh: GaussianSplattingMesh,
	{ folder, name, present }: ExportedFolder,
	written: Set<string>,
): Promise<PlainRecord> {
	const id = nameOfId(splatMesh.id);
	const splats: [file: string, content: Uint8Array] = [`${id}.korvalebinarysplatdata`, splatMesh.splatsData!]; // asked by the caller
	const harmonics = (splatMesh.shData ?? []).map((content, index): typeof splats => [`${id}-sh${index}.korvalebinarysplatshdata`, content]);
	for (const [file, content] of [splats, ...harmonics].filter(([file]) => !written.has(file))) {
		// The data of splats never change.
		if (present.get(file)?.size !== content.length) {
			await files.write(paths.join(folder, file), content);
		}
		written.add(file);
	}
	return { splatDataPath: `${name}/${splats[0]}`, shDataPaths: harmonics.map(([file]) => `${name}/${file}`) };
}
