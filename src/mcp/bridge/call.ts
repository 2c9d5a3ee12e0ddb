import { request } from "node:http";

export interface EditorEndpoint {
	url: string;
	token: string;
}

/** Asks the editor to run a tool. The user may take minutes to answer a question, so there is no time limit. */
export function callEditor({ url, token }: EditorEndpoint, endpoint: string, data: object, signal: AbortSignal): Promise<unknown> {
	return new Promise((resolve, reject) => {
		const body = JSON.stringify({ ...data, endpoint });
		const headers = { "content-type": "application/json", "content-length": Buffer.byteLength(body), "x-korvale-editor-token": token };
		const tellLost = ({ message, name }: Error) =>
			reject(
				new Error(name === "AbortError" ? "The call was cancelled." : `The editor's window has gone, or doesn't answer (${message}).`),
			);
		const sent = request(url, { method: "POST", headers, signal }, async (response) => {
			try {
				const pieces: Buffer[] = [];
				for await (const piece of response) {
					pieces.push(piece);
				}
				const answer = JSON.parse(Buffer.concat(pieces).toString("utf8"));
				response.statusCode === 200 ? resolve(answer) : reject(new Error(answer.error));
			} catch (error) {
				tellLost(error as Error); // the connection broke in the middle of the answer
			}
		});
		sent.on("error", tellLost);
		sent.end(body);
	});
}
