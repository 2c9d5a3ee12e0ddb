import type { Application } from "./application.ts";

/** Tells the makers, where an installation names an endpoint for it. Never waited for, never in the way. */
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
