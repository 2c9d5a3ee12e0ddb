/** File access for exports. Paths are absolute, with "/" as separator. */
export interface ExportFiles {
	exists(path: string): Promise<boolean>;
	/** The relative paths of all files below a folder, without hidden ones. Empty if the folder doesn't exist. */
	listTree(folder: string): Promise<ReadonlyMap<string, { size: number; modified: number }>>;
	/** Also creates missing parents. */
	createFolder(path: string): Promise<void>;
	/** Overwrites. */
	copy(from: string, to: string): Promise<void>;
	/** A file, or a folder with all that is in it, which must lie below `root`. */
	removeTree(path: string, root: string): Promise<void>;
}
