import type { AssetFile } from "./asset-file.ts";

interface NoteProps {
	file: Pick<AssetFile<object>, "name" | "path" | "problem">;
}

/** For the toolbar of a tab: those of all files of a kind have one title. */
export function AssetFileName({ file }: NoteProps) {
	return (
		<span className="truncate text-muted-foreground" title={file.path}>
			{file.name}
		</span>
	);
}

/** In place of the editor, or above what stays of it. */
export function AssetFileProblem({ file }: NoteProps) {
	return (
		file.problem && (
			<p role="alert" className="whitespace-normal p-4 text-center">
				This file can't be edited: {file.problem}
			</p>
		)
	);
}
