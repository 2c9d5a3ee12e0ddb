/** "VectorSplitterBlock" → "Vector Splitter" */
export const toKindTitle = (className: string): string =>
	className
		.replace(/Block$/, "")
		.replace(/([a-z])([A-Z0-9])/g, "$1 $2")
		.replace(/([A-Z]+)([A-Z][a-z])/g, "$1 $2");
