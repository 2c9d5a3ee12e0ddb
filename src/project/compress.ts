import { files, images, paths } from "desktop-shell/page";
import type { CancellationToken } from "korvale-editor-cli";
import type { EditorWindow } from "../editor/editor-window.ts";
import { getCompressedTexturesCliPath } from "../tools/local-storage.ts";
import { executeAsync } from "../tools/process.ts";
import { reasonOf } from "../tools/reason.ts";
import { allKtxFormats, getKtx2CompressedTextureFilename, getKtxCompressedTextureFilename, isCompressible, type KtxFormat } from "./ktx.ts";

export interface CompressOptions {
	/** Also when the file is there already: the source has changed. */
	force?: boolean;
	/** During an export: the paths of the compressed files are added to this list. */
	exportedAssets?: string[];
	/** The source's own folder when left out. */
	destinationFolder?: string;
	/** The one that the user has chosen when left out. */
	pvrTexToolAbsolutePath?: string | undefined;
	/** Ends the program that compresses. */
	cancellationToken?: CancellationToken | undefined;
}

/** How PVRTexTool names the formats, and how much care it takes. */
const variants: Record<KtxFormat, { withAlpha: string; withoutAlpha: string; quality?: string }> = {
	"-astc.ktx": { withAlpha: "ASTC_8x8", withoutAlpha: "ASTC_8x8", quality: "astcveryfast" },
	"-dxt.ktx": { withAlpha: "BC3", withoutAlpha: "BC1" },
	"-pvrtc.ktx": { withAlpha: "PVRTCI_2BPP_RGBA", withoutAlpha: "PVRTCI_2BPP_RGB", quality: "pvrtcfastest" },
	"-etc1.ktx": { withAlpha: "ETC1", withoutAlpha: "ETC1", quality: "etcfast" },
	"-etc2.ktx": { withAlpha: "ETC2_RGBA", withoutAlpha: "ETC2_RGB", quality: "etcfast" },
};

/** All variants that PVRTexTool makes. */
export async function compressFileToKtx(editor: EditorWindow, absolutePath: string, options: CompressOptions = {}): Promise<void> {
	await Promise.all(allKtxFormats.map((format) => compressFileToKtxFormat(editor, absolutePath, { ...options, format })));
}

/** One variant. Returns its path; null when there is none to use. */
export function compressFileToKtxFormat(
	editor: EditorWindow,
	absolutePath: string,
	options: CompressOptions & { format: KtxFormat },
): Promise<string | null> {
	const { format } = options;
	const name = getKtxCompressedTextureFilename(paths.basename(absolutePath), format);
	return compress(editor, absolutePath, name, options, (output, hasAlpha) => {
		const program = options.pvrTexToolAbsolutePath ?? getCompressedTexturesCliPath();
		if (!program) {
			return null;
		}
		const { withAlpha, withoutAlpha, quality } = variants[format];
		const args = [
			...["-i", absolutePath, "-flip", "y", "-pot", "+"],
			...(format === "-pvrtc.ktx" ? ["-square", "+"] : []),
			...["-m", "-dither", "-ics", "lRGB"],
			...(hasAlpha && (format === "-dxt.ktx" || format === "-pvrtc.ktx") ? ["-l"] : []),
			...["-f", `${hasAlpha ? withAlpha : withoutAlpha},UBN,lRGB`],
			...(quality ? ["-q", quality] : []),
			...["-o", output],
		];
		return { program, args };
	});
}

/** The one format that fits all GPUs, made by the "ktx" program. */
export function compressFileToKtx2(editor: EditorWindow, absolutePath: string, options: CompressOptions = {}): Promise<string | null> {
	const name = getKtx2CompressedTextureFilename(paths.basename(absolutePath));
	return compress(editor, absolutePath, name, options, (output, hasAlpha) => ({
		program: "ktx",
		args: [
			...["create", "--generate-mipmap", "--convert-texcoord-origin", "bottom-left", "--encode", "uastc", "--uastc-quality", "0"],
			...["--format", hasAlpha ? "R8G8B8A8_SRGB" : "R8G8B8_SRGB", absolutePath, output],
		],
	}));
}

async function compress(
	editor: EditorWindow,
	source: string,
	name: string,
	{ force = false, exportedAssets, destinationFolder = paths.dirname(source), cancellationToken }: CompressOptions,
	getCommand: (output: string, hasAlpha: boolean) => { program: string; args: string[] } | null,
): Promise<string | null> {
	if (!isCompressible(source)) {
		return null;
	}
	const output = paths.join(destinationFolder, name);
	if (!editor.state.compressedTexturesEnabled) {
		// What earlier exports have compressed stays part of the export, unless the image has changed since.
		if (await isNewerThan(output, source)) {
			exportedAssets?.push(output);
		}
		return null;
	}
	if (!force && (await isNewerThan(output, source))) {
		exportedAssets?.push(output);
		return output;
	}
	// The program would write through a link. So it writes to a new path, and the result is renamed.
	const written = paths.join(destinationFolder, `.${crypto.randomUUID().slice(0, 8)}.${name}`);
	const image = await images.metadata(source).catch(() => null); // not all that the programs read
	const command = getCommand(written, image?.hasAlpha ?? false);
	if (!command) {
		return null;
	}
	const line = await editor.layout.console.progress(`Compressing image "${name}"`);
	try {
		// Refused where the folder itself lies outside the project.
		await files.createFolder(destinationFolder);
		await executeAsync(command.program, command.args, { signal: cancellationToken?.signal });
		await files.rename(written, output);
	} catch (error) {
		const message = cancellationToken?.isCanceled
			? `Canceled compressing image "${name}"`
			: `Failed to compress image "${name}": ${reasonOf(error)}`;
		line.setState({ error: true, message });
		await files.remove(written).catch(() => {});
		return null;
	}
	line.setState({ done: true, message: `Compressed image "${name}"` });
	exportedAssets?.push(output);
	return output;
}

/** Whether a file that was made from `source` exists and is up to date. */
export async function isNewerThan(path: string, source: string): Promise<boolean> {
	const [copy, original] = await Promise.all([files.stat(path), files.stat(source)]);
	return copy !== null && (original === null || copy.modified >= original.modified);
}
