/** A file of the project selected like an object of the scene: the inspector then shows what the file holds. */
export class FileInspectorObject {
	readonly isFileInspectorObject = true;

	constructor(readonly absolutePath: string) {}
}
