/** "VectorSplitterBlock" → "Vector Splitter", "meshNormal" → "Mesh Normal" */
export const toKindTitle = (className: string): string =>
	className
		.replace(/Block$/, "")
		.replace(/^./, (first) => first.toUpperCase())
		.replace(/([a-z])([A-Z0-9])/g, "$1 $2")
		.replace(/([A-Z]+)([A-Z][a-z])/g, "$1 $2");

/** The name of an image's file, wherever that lies. One that is embedded has none. */
export const toImageName = (url: string | null | undefined): string =>
	!url || url.startsWith("data:") ? "" : url.slice(url.lastIndexOf("/") + 1);
