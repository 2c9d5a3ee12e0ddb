import { Server } from "@modelcontextprotocol/server";
import { StdioServerTransport, serveStdio } from "@modelcontextprotocol/server/stdio";
import { tools } from "../descriptions/index.ts";
import type { ToolArgument } from "../descriptions/tool-table.ts";
import { callEditor, type EditorEndpoint } from "./call.ts";
import { findUnknown, findWrongChoices } from "./ignored.ts";
import { instructions } from "./instructions.ts";
import { toText } from "./shorten.ts";

/*
 * Agents start this program and speak to it over standard input and output. It hands their calls on to the editor window that
 * started them. Only the protocol may be printed.
 */

const { KORVALE_EDITOR_MCP_URL: url, KORVALE_EDITOR_MCP_TOKEN: token } = process.env;
/** Missing when the agent was started outside the editor. */
const editor: EditorEndpoint | null = url && token ? { url, token } : null;

const toSchema = (properties: Readonly<Record<string, ToolArgument>>, required: readonly string[] = []) => ({
	type: "object" as const,
	properties: properties as unknown as Record<string, Record<string, string>>, // plain objects, as parsed from JSON
	required: [...required],
});

const offered = editor
	? [
			{
				name: "get_instructions",
				description: "How to work in this editor: units, order of work, what belongs to the user. Read it first.",
				inputSchema: toSchema({}),
			},
			...Object.entries(tools).map(([name, tool]) => ({
				name,
				description: tool.description,
				inputSchema: toSchema(tool.arguments, tool.required),
			})),
		]
	: [];

type Content = { type: "text"; text: string } | { type: "image"; data: string; mimeType: string };

const shortened =
	"This answer was too long for you: objects have only their ids and names, and lists lack their middle. Tools that read take arguments that narrow it down.";

/** Pictures come first, those of a batch in the order of its calls. */
function toContent(answer: unknown): Content[] {
	const content: Content[] = [];
	const withoutPictures = JSON.stringify(answer, (_, value) => {
		if (typeof value?.imageBase64 !== "string") {
			return value;
		}
		const { imageBase64, mimeType, ...rest } = value;
		content.push({ type: "image", data: imageBase64, mimeType });
		return rest;
	});
	const { text, isShortened } = toText(JSON.parse(withoutPictures));
	if (content.length === 0 || text !== "{}") {
		content.push({ type: "text", text });
	}
	return isShortened ? [...content, { type: "text", text: shortened }] : content;
}

/** Bytes. Agents close the connection, and lose all tools, when an answer is longer than 10 MiB. */
const maxAnswerSize = 10_000_000;
/** The editor itself accepts 32 MiB. */
const maxCallSize = 64 * 1024 * 1024;

function checkSize(name: string, content: Content[]): Content[] {
	const size = Buffer.byteLength(JSON.stringify(content));
	if (size > maxAnswerSize) {
		const texts = content.filter(({ type }) => type === "text");
		if (name === "execute_batch" && texts.length < content.length) {
			// After an error, agents would do everything again.
			return checkSize(name, [...texts, { type: "text", text: "The pictures are too large for one answer. Ask for each by itself." }]);
		}
		throw new Error(`The answer is too large for an agent (${Math.ceil(size / 1e6)} MB). Ask for less, such as a smaller image.`);
	}
	return content;
}

/** Agents give up a call without any message for a minute, but not one that reports progress. */
const signOfLife = 5000;

serveStdio(
	() => {
		const server = new Server(
			{ name: "korvale-editor", version: "1.0.0" },
			{
				capabilities: { tools: {} },
				...(editor && { instructions: "Call get_instructions before your first action on the scene, and follow what it returns." }),
			},
		);
		server.setRequestHandler("tools/list", () => ({ tools: offered }));
		server.setRequestHandler("tools/call", async ({ params }, { mcpReq }) => {
			const { name, arguments: data = {} } = params;
			if (name === "get_instructions") {
				return { content: [{ type: "text", text: instructions }] };
			}
			const progressToken = mcpReq._meta?.progressToken;
			let progress = 0;
			const timer =
				progressToken !== undefined &&
				setInterval(() => {
					progress++;
					void mcpReq.notify({ method: "notifications/progress", params: { progressToken, progress } }).catch(() => {});
				}, signOfLife);
			try {
				if (!editor) {
					throw new Error("This agent was not started by the editor, so no scene is open for it.");
				}
				const unknown = findUnknown(name, data);
				if (unknown.length > 0) {
					throw new Error([...new Set(unknown), "Nothing was done."].join("\n"));
				}
				const answer = await callEditor(editor, name, data, mcpReq.signal);
				const ignored = findWrongChoices(name, data);
				const notes = ignored.length > 0 ? [{ type: "text", text: [...new Set(ignored)].join("\n") } as const] : [];
				return { content: checkSize(name, [...toContent(answer), ...notes]) };
			} catch (error) {
				return { content: [{ type: "text", text: (error as Error).message }], isError: true };
			} finally {
				clearInterval(timer || undefined);
			}
		});
		return server;
	},
	{ transport: new StdioServerTransport(process.stdin, process.stdout, { maxBufferSize: maxCallSize }) },
);
