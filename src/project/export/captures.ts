import { type FileFacts, files, paths } from "desktop-shell/page";
import { GaussianSplattingPartProxyMesh, type PlainRecord, type Scene } from "korvale";

/**
 * Writes the splats of an exported scene's captures into files of their own, which their records name. Gives the names of all
 * these files.
 */
export async function writeCaptures(
	scene: Scene,
	record: PlainRecord,
	{ folder, name, present }: { folder: string; name: string; present: ReadonlyMap<string, FileFacts> },
): Promise<Set<string>> {
	const written = new Set<string>();
	const parts = new Map(scene.meshes.filter((mesh) => mesh instanceof GaussianSplattingPartProxyMesh).map((part) => [part.id, part]));
	for (const own of record.meshes as PlainRecord[]) {
		const capture = parts.get(own.id)?.baseGaussianSplattingMesh;
		if (!capture?.splatsData) {
			continue;
		}
		// Ids come from files, too, and must not lead elsewhere.
		const id = capture.id.replace(/[^\w.() -]/g, "_").replace(/^\./, "_");
		const splats: [file: string, content: Uint8Array] = [`${id}.korvalebinarysplatdata`, capture.splatsData];
		const harmonics = (capture.shData ?? []).map((content, index): typeof splats => [`${id}-sh${index}.korvalebinarysplatshdata`, content]);
		own.splatDataPath = `${name}/${splats[0]}`;
		own.shDataPaths = harmonics.map(([file]) => `${name}/${file}`);
		for (const [file, content] of [splats, ...harmonics].filter(([file]) => !written.has(file))) {
			written.add(file);
			// The splats of a capture never change.
			if (present.get(file)?.size !== content.length) {
				await files.write(paths.join(folder, file), content);
			}
		}
	}
	return written;
}
