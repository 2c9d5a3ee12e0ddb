/*
 * sum     = product { ("+" | "-") product }
 * product = signed { ("*" | "/" | "%") signed }
 * signed  = ("-" | "+") signed | power
 * power   = value [ ("^" | "**") signed ]
 * value   = number | "pi" | "(" sum ")"
 */

// Many keypads have a comma instead of a point.
const tokenPattern = /\s*(?:(\d+[.,]?\d*(?:e[+-]?\d+)?|[.,]\d+(?:e[+-]?\d+)?)|(pi)\b|(\*\*|[-+*/%^()]))/iy;

type Token = number | string;

function readTokens(text: string): Token[] {
	const tokens: Token[] = [];
	const wanted = text.trimEnd();
	tokenPattern.lastIndex = 0;
	while (tokenPattern.lastIndex < wanted.length) {
		const offset = tokenPattern.lastIndex;
		const found = tokenPattern.exec(wanted);
		if (!found) {
			throw new Error(`"${text}" has an error at "${wanted.slice(offset)}".`);
		}
		const [, number, pi, sign] = found;
		tokens.push(number ? Number(number.replace(",", ".")) : pi ? Math.PI : sign!);
	}
	return tokens;
}

/** Evaluates an arithmetic expression such as "360 / 7". Throws for anything else. The only known name is pi. */
function evaluateExpression(text: string): number {
	const tokens = readTokens(text);
	let offset = 0;
	const take = (...signs: string[]) => (signs.includes(tokens[offset] as string) ? (tokens[offset++] as string) : undefined);

	const readSum = (): number => {
		let result = readProduct();
		for (let sign = take("+", "-"); sign; sign = take("+", "-")) {
			result += sign === "+" ? readProduct() : -readProduct();
		}
		return result;
	};
	const readProduct = (): number => {
		let result = readSigned();
		for (let sign = take("*", "/", "%"); sign; sign = take("*", "/", "%")) {
			const right = readSigned();
			result = sign === "*" ? result * right : sign === "/" ? result / right : result % right;
		}
		return result;
	};
	const readSigned = (): number => {
		const sign = take("-", "+");
		return sign ? (sign === "-" ? -readSigned() : readSigned()) : readPower();
	};
	const readPower = (): number => {
		const base = readValue();
		return take("^", "**") ? base ** readSigned() : base;
	};
	const readValue = (): number => {
		const token = tokens[offset++];
		if (typeof token === "number") {
			return token;
		}
		const inner = token === "(" ? readSum() : undefined;
		if (inner === undefined || !take(")")) {
			throw new Error(`"${text}" is not complete.`);
		}
		return inner;
	};

	const result = readSum();
	if (offset < tokens.length || !Number.isFinite(result)) {
		throw new Error(`"${text}" has no value.`);
	}
	return result;
}

/** Digits of other scripts, and numbers with marks between thousands: "１２", "1'500", "1.500,5". But "1,500" is 1.5. */
const toPlainNumbers = (text: string): string =>
	text
		.replace(/[\u0660-\u0669\u06f0-\u06f9\uff10-\uff19]/g, (digit) => String(digit.charCodeAt(0) % 16))
		.replace(/(?<=\d)['’\u00a0\u2009\u202f](?=\d{3}(?!\d))/g, "")
		.replace(/\d[\d.,]*/g, (number) => {
			const [mark] = /[.,]/.exec(number) ?? [];
			return mark && number.includes(mark === "." ? "," : ".") ? number.replaceAll(mark, "") : number;
		});

function tryExpression(text: string): number | undefined {
	try {
		return evaluateExpression(text);
	} catch {
		return undefined;
	}
}

/** Whether a typed text is a number or expression, to its end. */
export const isExpression = (typed: string): boolean => tryExpression(toPlainNumbers(typed)) !== undefined;

/** The value of a typed text: as an expression, or else the number that it begins with, or else NaN. */
export function readNumber(typed: string): number {
	const text = toPlainNumbers(typed);
	const number = tryExpression(text) ?? Number.parseFloat(text.replace(",", "."));
	// An object at infinity can't be found again, and files can't store such a number.
	return Number.isFinite(number) ? number : Number.NaN;
}
