/*
 * Builds a ZIP archive in memory: each entry yields a compressed file record and a directory
 * record that points back to it, and the directory follows all the files.
 */
import { crc32, deflateRawSync } from "node:zlib";

export interface ZipEntry {
	name: string;
	data?: Buffer | string;
	/** What the archive says in place of the truth. */
	stated?: { crc?: number; size?: number };
	/** Unix type and rights, such as those of a link. */
	mode?: number;
	isEncrypted?: boolean;
}

/** An archive as its maker wants it, sound or not. */
export function makeZip(entries: readonly ZipEntry[]): Buffer {
	const files: Buffer[] = [];
	const list: Buffer[] = [];
	let offset = 0;
	for (const { name, data = "", stated = {}, mode = 0o100644, isEncrypted = false } of entries) {
		const content = Buffer.from(data);
		const packed = deflateRawSync(content);
		const fileName = Buffer.from(name);
		// Both records share these bytes, so a stated CRC or size appears in each.
		const common = Buffer.alloc(26);
		common.writeUInt16LE(20, 0);
		// Bit 0 only claims encryption; the data stays plain deflate.
		common.writeUInt16LE(0x800 | (isEncrypted ? 1 : 0), 2);
		common.writeUInt16LE(8, 4);
		common.writeUInt32LE(stated.crc ?? crc32(content), 10);
		common.writeUInt32LE(packed.length, 14);
		common.writeUInt32LE(stated.size ?? content.length, 18);
		common.writeUInt16LE(fileName.length, 22);
		const file = Buffer.concat([Buffer.from("PK\x03\x04"), common, fileName, packed]);
		const rest = Buffer.alloc(14);
		// The mode fills the upper 16 bits. A shift would turn the default negative, which
		// writeUInt32LE rejects: 0o100644 * 0x1_0000 is 2175008768, above 2 ** 31.
		rest.writeUInt32LE(mode * 0x1_0000, 6);
		rest.writeUInt32LE(offset, 10);
		list.push(Buffer.from("PK\x01\x02"), Buffer.from([20, 3]), common, rest, fileName);
		files.push(file);
		offset += file.length;
	}
	const directory = Buffer.concat(list);
	const end = Buffer.alloc(18);
	end.writeUInt16LE(entries.length, 4);
	end.writeUInt16LE(entries.length, 6);
	end.writeUInt32LE(directory.length, 8);
	// By now the offset is the length of all file records, where the directory starts.
	end.writeUInt32LE(offset, 12);
	return Buffer.concat([...files, directory, Buffer.from("PK\x05\x06"), end]);
}
