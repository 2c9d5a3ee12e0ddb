import type { Application } from "./application.ts";

/** Reports usage, if the installation has an endpoint for it. Doesn't wait for the answer, and ignores failures. */
export function sendUsageHook({ shell, installation }: Application, path: "launch" | "project", content: string): void {
	if (!shell.options.isPackaged || !installation.usageEndpoint) {
		return;
	}
	fetch(new URL(`/api/hooks/${path}`, installation.usageEndpoint), {
		method: "POST",
		headers: { "Content-Type": "application/json" },
		body: JSON.stringify({ content }),
		signal: AbortSignal.timeout(10_000),
	}).catch(() => {});
}
