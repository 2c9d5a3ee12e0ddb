/** Whether an engine object is gone for good. Nodes answer with a method, materials and scenes with a flag; plain records live on. */
export function isDisposed(object: object): boolean {
	const { isDisposed } = object as { isDisposed?: boolean | (() => boolean) };
	return typeof isDisposed === "function" ? isDisposed.call(object) : isDisposed === true;
}
