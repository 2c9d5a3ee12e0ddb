import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { isIPv6, type Socket } from "node:net";
import { promisify } from "node:util";

const run = promisify(execFile);

/**
 * 127.0.0.1:8315 → "0100007F:207B", as the system's table has it, both for IPv4 and for programs that only use IPv6.
 * The only IPv6 address that connects here is "::1".
 */
function toHex(address: string, port: number): string[] {
	const end = `:${port.toString(16).padStart(4, "0").toUpperCase()}`;
	if (isIPv6(address)) {
		return [`${"0".repeat(24)}01000000${end}`];
	}
	const parts = address.split(".").reverse();
	const host = parts.map((part) => Number(part).toString(16).padStart(2, "0").toUpperCase()).join("");
	return [`${host}${end}`, `${"0".repeat(16)}FFFF0000${host}${end}`];
}

const established = "01";

async function askLinux(clients: string[], servers: string[]): Promise<boolean | undefined> {
	const tables = await Promise.all(["tcp", "tcp6"].map((name) => readFile(`/proc/self/net/${name}`, "utf8").catch(() => "")));
	const lines = tables.join("").split("\n");
	if (lines.length < 2) {
		return undefined;
	}
	const uid = String(process.getuid?.());
	return lines.some((line) => {
		const [, from = "", to, state, , , , owner, , inode] = line.trim().split(/\s+/);
		const form = clients.indexOf(from);
		// A connection that its program has closed is listed as root's, without an inode.
		return form >= 0 && to === servers[form] && state === established && owner === uid && inode !== "0";
	});
}

/** Whether the program at the other end of a loopback connection belongs to this account. Undefined: the system can't tell. */
export async function isOwnConnection({ remoteAddress, remotePort, localAddress, localPort }: Socket): Promise<boolean | undefined> {
	if (!remoteAddress || !remotePort || !localAddress || !localPort) {
		return false;
	}
	if (process.platform === "linux") {
		return askLinux(toHex(remoteAddress, remotePort), toHex(localAddress, localPort));
	}
	if (process.platform === "darwin") {
		// The program only lists connections of its own account.
		const args = ["-nP", "-a", "-u", String(process.getuid?.()), `-iTCP:${remotePort}`, "-sTCP:ESTABLISHED", "-Fn"];
		const { stdout } = await run("/usr/sbin/lsof", args).catch(() => ({ stdout: "" }));
		return stdout.includes(`:${remotePort}->`);
	}
	return undefined;
}
