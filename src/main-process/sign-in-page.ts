/**
 * The page that the browser shows after a sign-in. Its URL contains the answer, which it posts to the application before it
 * closes itself. It only uses the application's URL scheme if that fails, because the URL would then be visible in a command
 * line.
 */
export const callbackPage = `<!doctype html>
<html lang="en">
	<head>
		<meta charset="utf-8" />
		<title>Korvale Editor</title>
		<style>
			body { margin: 0; min-height: 100vh; display: flex; flex-direction: column; align-items: center; justify-content: center;
				gap: 12px; background: #18181b; color: #fafafa; font-family: system-ui, sans-serif; }
			h1 { margin: 0; font-size: 24px; }
			p { margin: 0; }
			small { color: #a1a1aa; }
			a { color: #5eead4; }
		</style>
	</head>
	<body>
		<h1>Signing in...</h1>
		<p></p>
		<div hidden>
			<small>If nothing happens, use the link below.</small>
			<a>Open Korvale Editor</a>
		</div>
		<script>
			const show = (title, text) => {
				document.querySelector("h1").textContent = title;
				document.querySelector("p").textContent = text;
			};
			const succeed = () => {
				show("Authentication Successful", "Redirecting back to Korvale Editor...");
				setTimeout(() => window.close(), 1500);
			};
			fetch(location.pathname, { method: "POST", body: location.hash || "#" })
				.then((answer) => (answer.ok ? answer.json() : Promise.reject()))
				.then(({ problem }) => (problem === null ? succeed() : show("Authentication Failed", problem)))
				.catch(() => {
					const address = "korvale-editor://oauth" + location.hash;
					document.querySelector("div").hidden = false;
					document.querySelector("a").href = address;
					show("Redirecting back to Korvale Editor...", "");
					location.assign(address);
				});
		</script>
	</body>
</html>
`;
