/** A storage on the local disk; it brings no types. */
declare module "s3rver" {
	import type { IncomingMessage } from "node:http";

	interface Context {
		req: IncomingMessage;
		status: number;
		body: string;
	}

	interface Options {
		address: string;
		port: number;
		directory: string;
		silent: boolean;
		configureBuckets: { name: string; configs: string[] }[];
	}

	export default class S3rver {
		/** Run in this order. */
		readonly middleware: ((context: Context, next: () => Promise<void>) => Promise<void>)[];
		constructor(options: Options);
		run(): Promise<{ port: number }>;
		close(): Promise<void>;
	}
}
