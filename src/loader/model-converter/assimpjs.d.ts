/**
 * Types the part of assimpjs that the converter uses: fill a FileList, convert it, check
 * IsSuccess, then fetch each result by its index.
 */
declare module "assimpjs" {
	interface FileList {
		AddFile(name: string, content: Uint8Array): void;
	}
	interface ConvertedFiles {
		IsSuccess(): boolean;
		FileCount(): number;
		GetFile(index: number): { GetPath(): string; GetContent(): Uint8Array };
	}
	export interface Assimp {
		FileList: new () => FileList;
		ConvertFileList(files: FileList, format: "assjson"): ConvertedFiles;
	}
	export default function assimpjs(options?: { locateFile?(name: string): string }): Promise<Assimp>;
}
