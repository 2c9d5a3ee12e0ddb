import type { Sandbox } from "./replace.ts";

/** `(x) => __async(…)`: what the bundler makes of an async function, so that nothing after an `await` outlives the game. */
const compiled = /^[^(){]*\([^()]*\) (=>|\{\s*return) __async\(/;

/** Some packages ask whether a function is async. Of any other they expect to be called back, and wait for ever. */
export function recognizeAsyncFunctions({ page }: Pick<Sandbox, "page">): void {
	const AsyncFunction = page.eval("(async () => {}).constructor") as FunctionConstructor;
	const { prototype } = page.Function;
	const { bind } = prototype;
	const { getPrototypeOf } = page.Object;
	const recognize = <T>(value: T): T => {
		if (typeof value === "function" && compiled.test(Function.prototype.toString.call(value))) {
			Reflect.setPrototypeOf(value, AsyncFunction.prototype);
		}
		return value;
	};
	page.Object.getPrototypeOf = (value) => getPrototypeOf(recognize(value));
	prototype.bind = function (this: typeof bind, ...args: unknown[]) {
		return Reflect.apply(bind, recognize(this), args);
	};
	Object.defineProperty(prototype, Symbol.toStringTag, {
		configurable: true,
		get() {
			return recognize(this) instanceof AsyncFunction ? "AsyncFunction" : undefined;
		},
		// A class may have a name of its own.
		set(value: unknown) {
			Object.defineProperty(this, Symbol.toStringTag, { value, configurable: true, enumerable: true, writable: true });
		},
	});
}
