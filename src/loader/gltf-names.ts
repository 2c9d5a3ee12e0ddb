// Free of page code: workers follow moves in these files, too.

/** Addresses in the web and bytes within the text are no names. */
const uris = /(?<="uri"\s*:\s*)"(?!data:|[a-z]+:\/\/)(?:[^"\\]|\\.)*"/gi;

function decode(uri: string): string {
	try {
		return decodeURIComponent(uri);
	} catch {
		// A plain name with a percent sign in it.
		return uri;
	}
}

const encode = (name: string) => encodeURI(name).replace(/[?#]/g, encodeURIComponent);

/** Gives the files to which a ".gltf" text refers other names. These are relative to the model's own folder. */
export const replaceGltfNames = (text: string, replace: (name: string) => string): string =>
	text.replace(uris, (quoted) => {
		const name = decode(JSON.parse(quoted));
		const replaced = replace(name);
		return replaced === name ? quoted : JSON.stringify(encode(replaced));
	});

export function listGltfNames(text: string): string[] {
	const names = new Set<string>();
	replaceGltfNames(text, (name) => {
		names.add(name);
		return name;
	});
	return [...names];
}
