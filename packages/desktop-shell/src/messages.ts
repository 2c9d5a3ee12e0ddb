// All requests that a page can make to the main process: name → arguments → answer. Both sides are compiled against this list.
// The functions in src/page decide whether a request is awaited or blocks the page.

/** How a listener handles the body of a request. */
export interface BodyOptions {
	maxBody: number;
	/** Whether larger bodies are read to the end and dropped, instead of closing the connection. */
	readsToTheEnd: boolean;
}

export interface FileStat {
	isFolder: boolean;
	isFile: boolean;
	size: number;
	/** Milliseconds since 1970, with a fraction. */
	modified: number;
	created: number;
	/** The file is marked as read-only. */
	isReadOnly: boolean;
}

export interface FolderEntry {
	name: string;
	isFolder: boolean;
}

/** The files below a folder, as one string and one array of numbers, because a scene has thousands. */
export interface FileTree {
	/** Relative to the folder, separated by "//", which no path contains. */
	names: string;
	/** For each file its size and when it was modified, in milliseconds since 1970. */
	values: Float64Array;
	/** Folders that can't be read, such as one whose name isn't valid text. */
	unreadable: string[];
}

export interface DialogOptions {
	title?: string;
	filters?: { name: string; extensions: string[] }[];
	defaultPath?: string;
}

export interface GlobOptions {
	cwd?: string;
	ignore?: string[];
	absolute?: boolean;
	nodir?: boolean;
}

export type WatchEventKind = "add" | "addDir" | "change" | "unlink" | "unlinkDir";

export interface WatchOptions {
	recursive?: boolean;
	events?: WatchEventKind[];
	/** Patterns for paths that are not watched: relative to the watched path, or absolute. */
	ignore?: string[];
	/** Report a file only when its size hasn't changed for this many milliseconds. */
	settle?: number;
	/**
	 * Only report which entry of the folder has changed, always as "change". This needs one watch for the whole folder instead of
	 * one for each file.
	 */
	entriesOnly?: boolean;
}

export interface RunOptions {
	cwd?: string;
	env?: Record<string, string>;
	timeout?: number;
	/** Text for the program's standard input, which is then closed. */
	input?: string;
}

export interface RunResult {
	code: number;
	stdout: string;
	stderr: string;
}

export interface ImageInfo {
	format: string;
	width: number;
	height: number;
	hasAlpha: boolean;
}

/** Stretched, cropped around the centre, or scaled to fit inside. */
export type ImageFit = "fill" | "cover" | "inside";

export interface RawImage {
	data: Uint8Array;
	width: number;
	height: number;
	/** Two bytes for each value. */
	isDeep?: boolean;
}

export interface RawOptions {
	width?: number;
	height?: number;
	channels?: 1 | 4;
	/** Keeps the 16 bits of images that have so many, with four channels. */
	keepsDepth?: boolean;
}

export interface PlainStats {
	kind: "file" | "folder" | "link" | "other";
	size: number;
	mode: number;
	mtimeMs: number;
	atimeMs: number;
	ctimeMs: number;
	birthtimeMs: number;
	ino: number;
	dev: number;
}

export interface PlainDirent {
	name: string;
	parentPath: string;
	kind: PlainStats["kind"];
}

/** One of the two paths of a rename, with the file's last known state; null if there was no file. */
export interface SeenFile {
	path: string;
	info: { size: number; modified: number } | null;
}

/** Too large for a message: the page fetches the file from its URL. */
export interface LargeFile {
	large: number;
}

export interface ShellRequests {
	"files.read"(path: string): Uint8Array | LargeFile;
	"files.readText"(path: string): string;
	"files.readMany"(paths: string[]): (Uint8Array | LargeFile | Error)[];
	"files.write"(path: string, content: string | Uint8Array, mode?: number, flush?: boolean): void;
	"files.flush"(paths: string[]): void;
	"files.claim"(path: string, content: string): boolean;
	"files.exists"(path: string): boolean;
	"files.stat"(path: string): FileStat | null;
	"files.getTags"(paths: string[]): (string | null)[];
	/** One string for thousands of entries: "+" before the name of a folder, "-" before others, "/" between them. */
	"files.list"(folder: string, limit?: number): string;
	"files.listTree"(folder: string, linkedFolders: readonly string[], shallowExtensions: readonly string[]): FileTree;
	/** Names relative to the folder, separated by "//". */
	"files.listFolders"(folder: string, excludedExtensions: readonly string[]): string;
	"files.findHidden"(folder: string, extensions: readonly string[]): string[];
	"files.createFolder"(path: string): void;
	"files.copy"(from: string, to: string): void;
	"files.move"(from: string, to: string): void;
	"files.rename"(from: string, to: string, seen?: SeenFile): boolean;
	"files.link"(from: string, to: string): void;
	"files.remove"(path: string): void;
	"files.removeTree"(path: string, root: string): void;
	"files.glob"(patterns: string[], options: GlobOptions): string[];
	"files.realPath"(path: string): string;
	"files.openWrite"(id: number, path: string): void;
	"files.writeChunk"(id: number, chunk: Uint8Array): void;
	"files.closeWrite"(id: number): void;

	"dialogs.openFile"(options: DialogOptions): string;
	"dialogs.openFiles"(options: DialogOptions): string[];
	"dialogs.openFolder"(options: DialogOptions): string;
	"dialogs.saveFile"(options: DialogOptions): string;

	"system.trash"(paths: string[]): boolean;
	"system.executablePath"(): string;
	"system.showItem"(path: string): void;
	"system.openUrl"(url: string): void;
	"system.beep"(): void;
	"system.processId"(): number;
	"system.isProcessAlive"(id: number): boolean;
	"system.quit"(): void;

	"secrets.read"(name: string): string | null;
	"secrets.write"(name: string, secret: string): void;
	"secrets.remove"(name: string): void;

	/** Changes of the page's local storage; null: removed. */
	"storage.keep"(changes: Record<string, string | null>): void;

	"window.minimize"(): void;
	"window.toggleMaximize"(): void;
	"window.close"(): void;
	"window.ready"(kind: "editor" | "dashboard"): void;
	"window.setTitle"(title: string): void;
	"window.setProgress"(fraction: number): void;
	/** From now on, scripts that block the page for more than this number of seconds are terminated. 0 turns this off. */
	"window.endLoops"(patience: number): void;
	/** The folder of a game that runs in the page. URLs that lead to no file are also looked for there. */
	"window.showSite"(folder: string | null): void;
	/** The folder or file of a plug-in. Its scripts may run in the page. */
	"window.allowPlugin"(path: string): void;
	/** The page's load event has fired. */
	"window.loaded"(): void;
	/** The page has the answer to this request, which was sent over HTTP. */
	"window.answered"(id: string): void;
	"window.focused"(): void;
	/** Minimized, or on another desktop. */
	"window.hidden"(): void;
	"window.openDevTools"(): void;
	"window.accelerator"(name: string): void;
	/** Absolute paths of files that were dropped from the system's file manager. */
	"window.droppedPaths"(key: string): string[];

	/** False: no terminal could be started. */
	"terminals.start"(id: string, command: string, options: Record<string, unknown>, forcedShell?: string): boolean;
	/** The output since "terminals.more". To be repeated until it is empty. */
	"terminals.read"(id: string): Uint8Array;
	"terminals.write"(id: string, text: string): void;
	"terminals.resize"(id: string, columns: number, rows: number): void;
	"terminals.kill"(id: string): void;

	"processes.run"(id: number, program: string, args: string[], options: RunOptions, reportOutput: boolean): RunResult;
	"processes.kill"(id: number): void;

	"watchers.start"(id: number, path: string, options: WatchOptions): void;
	"watchers.close"(id: number): void;

	"servers.listen"(id: number, port: number, body: BodyOptions): number;
	"servers.body"(requestId: number): Uint8Array;
	"servers.answer"(requestId: number, status: number, headers: Record<string, string>, body: string | Uint8Array): void;
	"servers.close"(id: number): void;

	"images.metadata"(input: string | Uint8Array): ImageInfo;
	"images.resize"(input: string | Uint8Array, width: number, height: number, format?: string, fit?: ImageFit): Uint8Array;
	"images.raw"(input: string | Uint8Array, options: RawOptions): RawImage;
	"images.png"(data: Uint8Array, width: number, height: number, channels: number): Uint8Array;

	"workers.start"(id: number, name: string): void;
	"workers.post"(id: number, data: unknown): void;
	/** A piece of the large message that "workers.large" has announced. After its last piece, the message is dropped. */
	"workers.take"(id: number, messageId: number, from: number, to: number): Uint8Array;
	"workers.terminate"(id: number): void;

	"archives.extractTarGz"(archive: string | Uint8Array, folder: string, strip: number): void;
	"digests.compute"(algorithm: string, input: Uint8Array | string): string;
	"digests.ofFile"(algorithm: "md5" | "sha256", path: string): string;

	"modules.resolve"(request: string, from: string): string | null;
	/** The path and the text of the file that a request refers to, in one round trip. */
	"modules.find"(request: string, from: string): { path: string; source: string } | null;
	/** A function of Node's `fs`, for code that doesn't belong to the application. */
	"modules.fs"(operation: string, args: unknown[]): unknown;
}

/** Main process → page, one-way. */
export interface ShellNotifications {
	"terminals.data": [id: string, text: string];
	"terminals.more": [id: string];
	"terminals.exit": [id: string, code: number];
	"processes.output": [id: number, text: string, stream: "stdout" | "stderr"];
	"watchers.event": [id: number, kind: WatchEventKind, path: string];
	"watchers.error": [id: number, error: Error];
	/** The client has closed the connection before the answer. */
	"servers.left": [requestId: number];
	"servers.request": [id: number, requestId: number, request: { method: string; target: string; headers: Record<string, string> }];
	"workers.message": [id: number, data: unknown];
	"workers.large": [id: number, messageId: number, size: number];
	"workers.error": [id: number, error: Error];
	"menu.accelerators": [accelerators: PageAccelerator[]];
}

/** A key of the menu, in the form of a page's key events. */
export interface PageAccelerator {
	/** "Control+Shift+Z" */
	name: string;
	/** Upper case for letters. */
	key: string;
	control: boolean;
	meta: boolean;
	alt: boolean;
	shift: boolean;
}

/** What a page knows before its first script runs. */
export interface WindowBootstrap {
	id: number;
	kind: string;
	secret: string;
	version: string;
	platform: "win32" | "darwin" | "linux";
	arch: string;
	processors: number;
	home: string;
	temporary: string;
	folder: string;
	isPackaged: boolean;
	env: Record<string, string | undefined>;
	/** The main process has a copy of the local storage. */
	hasKeptStorage: boolean;
	/** The window is on a screen: the system draws its frame, and may close it. */
	isOnDisplay: boolean;
}
