/*
 * Runs a list of tool calls one after another on the same scene and answers with one result for
 * each call it got to. A call that throws becomes an entry with its reason and ends the batch,
 * unless `continueOnError` is set. The loop yields between calls, which lets an abort signal take
 * effect.
 */
import type { PlainRecord } from "korvale";
import { isRecord } from "../kinds/files/unread-values.ts";
import { reasonOf } from "../tools/reason.ts";
import { Slices } from "../tools/slices.ts";
import { readArgument } from "./arguments.ts";
import type { MCPToolHandler } from "./handler.ts";
import { checkIsOpen, refreshPanels } from "./show.ts";

/** Milliseconds until the user's keys are heard: Escape ends a batch. */
const maxSlice = 200;

/** A tool that runs others, one after another. */
export function createBatchHandler(endpoints: Readonly<Record<string, MCPToolHandler>>): MCPToolHandler {
	return async (scene, { actions = [], continueOnError = false }, options) => {
		if (!Array.isArray(actions) || !actions.every(isRecord)) {
			throw new Error(`"actions" must be a list of { "endpoint": name of a tool, "data": its arguments }.`);
		}
		const results: PlainRecord[] = [];
		// A batch inside a batch passes on the outer object, so the calls of both share one.
		const inBatch = { ...options, batch: options.batch ?? {} };
		const slices = new Slices(maxSlice, 4);
		for (const { endpoint, data } of actions) {
			await slices.yieldIfDue();
			// An abort ends the loop even with `continueOnError`, but the results gathered so far
			// are still returned.
			if (options.signal?.aborted) {
				results.push({ endpoint, ok: false, error: reasonOf(options.signal.reason) });
				break;
			}
			try {
				const given = readArgument(data ?? {}, "object");
				if (!Object.hasOwn(endpoints, endpoint)) {
					throw new Error(`Unknown endpoint: ${endpoint}`);
				}
				if (!isRecord(given)) {
					throw new Error('"data" must be a record of arguments.');
				}
				checkIsOpen(options.editor, scene);
				results.push({ endpoint, ok: true, data: await endpoints[endpoint]!(scene, given, inBatch) });
			} catch (error) {
				results.push({ endpoint, ok: false, error: reasonOf(error) });
				if (!continueOnError) {
					break;
				}
			}
		}
		await refreshPanels(options.editor);
		return { results };
	};
}
