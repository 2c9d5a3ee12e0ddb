import { promisify } from "node:util";
import x11, { type Client } from "x11";

/** The properties of windows by which window managers go. Windows are numbers. */
export class XDisplay {
	private constructor(
		private readonly client: Client,
		readonly root: number,
	) {}

	/** Fails where there is no X server, or none that lets us in. */
	static async open(): Promise<XDisplay> {
		const { client, screen } = await promisify(x11.createClient)({ shm: false, disableBigRequests: true });
		// Whoever waits for an answer hears of it, too.
		client.on("error", () => {});
		return new XDisplay(client, screen[0].root);
	}

	close(): void {
		this.client.close();
	}

	private atom(name: string): Promise<number> {
		return promisify(this.client.InternAtom).call(this.client, false, name);
	}

	/** Empty for a property that isn't there. */
	async read(window: number, property: string): Promise<Buffer> {
		const { data } = await promisify(this.client.GetProperty).call(this.client, 0, window, await this.atom(property), 0, 0, 65536);
		return data;
	}

	async readNumbers(window: number, property: string): Promise<number[]> {
		const bytes = await this.read(window, property);
		return Array.from({ length: bytes.length / 4 }, (_, index) => bytes.readUInt32LE(index * 4));
	}

	/** A property that names another window. Resolves when the server has it. */
	async writeWindow(window: number, property: string, value: number): Promise<void> {
		this.client.ChangeProperty(0, window, await this.atom(property), this.client.atoms.WINDOW, 32, [value]);
		await this.read(window, property);
	}
}
