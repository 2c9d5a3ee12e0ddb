import { files } from "desktop-shell/page";
import { type ShownProperties, waitForScript } from "../../tools/scripts/read-properties.ts";
import type { CompiledScript } from "./worker.ts";

/** The code below runs without an origin, and can only load what it was given. */
const policy = "default-src 'none'; script-src 'unsafe-inline' 'unsafe-eval' blob:; worker-src blob:";

/** In a worker, because an endless loop would block the window. */
const relay = `onmessage = ({ data: { reader, script } }) => {
	const answer = (answer) => parent.postMessage(answer, "*");
	const worker = new Worker(URL.createObjectURL(reader));
	worker.onmessage = ({ data }) => answer(data);
	worker.onerror = ({ message }) => answer({ output: null, problem: message });
	worker.postMessage(script);
}`;

let reader: Promise<Blob> | undefined;

/** The bundled worker.ts. */
async function fetchReader(): Promise<Blob> {
	const response = await fetch(new URL("script-reader.js", location.href));
	if (!response.ok) {
		throw new Error(`The reader of scripts is missing (${response.status}).`);
	}
	return response.blob();
}

function runInFrame(frame: HTMLIFrameElement, message: { reader: Blob; script: CompiledScript }): Promise<ShownProperties> {
	return new Promise((resolve) => {
		const listen = ({ source, data }: MessageEvent<ShownProperties>) => {
			if (source === frame.contentWindow) {
				window.removeEventListener("message", listen);
				resolve(data);
			}
		};
		window.addEventListener("message", listen);
		frame.onload = () => frame.contentWindow?.postMessage(message, "*");
		document.body.append(frame);
	});
}

/** Compiled file → its content and properties: agents often set many values of one script in a row. */
const known = new Map<string, { code: string; shown: ShownProperties }>();

/**
 * Finds out which properties a compiled script exposes. The script has to run for that, but has no access to files, network or
 * programs, because agents can call this without the user's consent.
 */
export async function readConfined(path: string, compiled?: string): Promise<ShownProperties> {
	const code = compiled ?? (await files.readText(path));
	const last = known.get(path);
	if (last?.code === code) {
		return last.shown;
	}
	reader ??= fetchReader();
	const message = { reader: await reader, script: { code, path } };
	const frame = document.createElement("iframe");
	frame.hidden = true;
	frame.setAttribute("sandbox", "allow-scripts");
	frame.srcdoc = `<meta http-equiv="Content-Security-Policy" content="${policy}"><script>${relay}</script>`;
	const shown = await waitForScript(runInFrame(frame, message), () => frame.remove());
	known.set(path, { code, shown });
	return shown;
}
