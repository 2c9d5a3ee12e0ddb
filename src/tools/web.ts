/** What pages ask the thread for that reaches foreign servers. */
export type WebTask =
	| { kind: "bytes"; url: string; headers?: Record<string, string> | undefined }
	| { kind: "json"; url: string; headers?: Record<string, string> | undefined }
	| { kind: "download"; url: string; path: string; md5?: string | undefined; headers?: Record<string, string> | undefined }
	| { kind: "unzip"; archive: string; folder: string };

/**
 * An abort repeats the id of the question that it is to stop, and carries no task.
 */
export type WebQuestion = { id: number; task: WebTask } | { id: number; abort: true };

/**
 * There is no `kind` here: the second key tells replies apart, as `loaded`, `result` or `error`.
 */
export type WebReply = { id: number; loaded: number } | { id: number; result: unknown } | { id: number; error: string };
