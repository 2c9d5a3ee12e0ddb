import type { Sandbox } from "./replace.ts";

/** `(x) => __async(…)`: what the bundler makes of an async function, so that nothing after an `await` outlives the game. */
const compiled = /^[^(){]*\([^()]*\) (=>|\{\s*return) __async\(/;

/**
 * Some packages ask whether a function is async, each in its own way. Of any other they expect to be called back, and wait for ever.
 * Nothing tells when such a function is made, so it gets the prototype of async ones as soon as somebody asks.
 */
export function recognizeAsyncFunctions({ page }: Pick<Sandbox, "page">): void {
	const AsyncFunction = page.eval("(async () => {}).constructor") as FunctionConstructor;
	const { prototype } = page.Function;
	const { bind } = prototype;
	const recognize = <T>(value: T): T => {
		if (typeof value === "function" && compiled.test(Function.prototype.toString.call(value))) {
			Reflect.setPrototypeOf(value, AsyncFunction.prototype);
		}
		return value;
	};
	for (const owner of [page.Object, page.Reflect]) {
		const { getPrototypeOf } = owner;
		owner.getPrototypeOf = (value: object) => getPrototypeOf(recognize(value));
	}
	prototype.bind = function (this: typeof bind, ...args: unknown[]) {
		return Reflect.apply(bind, recognize(this), args);
	};
	Object.defineProperty(AsyncFunction, Symbol.hasInstance, {
		value: (value: unknown) => Object.prototype.isPrototypeOf.call(AsyncFunction.prototype, recognize(value) as object),
	});
	/** What functions inherit that aren't async. */
	const inherited = { [Symbol.toStringTag]: undefined, constructor: page.Function };
	for (const name of Reflect.ownKeys(inherited) as (keyof typeof inherited)[]) {
		Object.defineProperty(prototype, name, {
			configurable: true,
			get() {
				return this instanceof AsyncFunction ? Reflect.get(AsyncFunction.prototype, name) : inherited[name];
			},
			// A class may have one of its own.
			set(value: unknown) {
				Object.defineProperty(this, name, { value, configurable: true, enumerable: true, writable: true });
			},
		});
	}
}
