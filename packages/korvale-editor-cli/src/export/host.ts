/** The files of a project, as whoever exports it reaches them. Paths are absolute, with "/" separators. */
export interface ExportFiles {
	exists(path: string): Promise<boolean>;
	/** All files below a folder by their names in it; hidden ones are left out. None for a folder that is missing. */
	listTree(folder: string): Promise<ReadonlyMap<string, { size: number; modified: number }>>;
	/** With its parents. */
	createFolder(path: string): Promise<void>;
	/** Overwrites. */
	copy(from: string, to: string): Promise<void>;
}
