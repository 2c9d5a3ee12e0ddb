import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { isIPv6, type Socket } from "node:net";
import { promisify } from "node:util";

const run = promisify(execFile);

/** "127.0.0.1", 8315 → "0100007F:207B", as the system lists it. Of the newer addresses only "::1" comes here. */
function toHex(address: string, port: number): string {
	const host = isIPv6(address)
		? `${"0".repeat(24)}01000000`
		: address
				.split(".")
				.reverse()
				.map((part) => Number(part).toString(16).padStart(2, "0"))
				.join("");
	return `${host}:${port.toString(16).padStart(4, "0")}`.toUpperCase();
}

const established = "01";

async function askLinux(client: string, server: string, table: string): Promise<boolean | undefined> {
	const lines = (await readFile(table, "utf8").catch(() => "")).split("\n");
	if (lines.length < 2) {
		return undefined;
	}
	const uid = String(process.getuid?.());
	return lines.some((line) => {
		const [, from, to, state, , , , owner, , inode] = line.trim().split(/\s+/);
		// A connection whose program has let go of it is listed as root's, without an inode.
		return from === client && to === server && state === established && owner === uid && inode !== "0";
	});
}

/** Whether a program of this account is at the other end of a loopback connection. Undefined: the system can't tell. */
export async function isOwnConnection({ remoteAddress, remotePort, localAddress, localPort }: Socket): Promise<boolean | undefined> {
	if (!remoteAddress || !remotePort || !localAddress || !localPort) {
		return false;
	}
	if (process.platform === "linux") {
		const table = `/proc/self/net/${isIPv6(remoteAddress) ? "tcp6" : "tcp"}`;
		return askLinux(toHex(remoteAddress, remotePort), toHex(localAddress, localPort), table);
	}
	if (process.platform === "darwin") {
		// It lists the connections of its own account only.
		const args = ["-nP", "-a", "-u", String(process.getuid?.()), `-iTCP:${remotePort}`, "-sTCP:ESTABLISHED", "-Fn"];
		const { stdout } = await run("/usr/sbin/lsof", args).catch(() => ({ stdout: "" }));
		return stdout.includes(`:${remotePort}->`);
	}
	return undefined;
}
