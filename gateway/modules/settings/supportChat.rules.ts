/**
 * The page in which a reseller's chat script runs. It has a host name of its own, at which neither the client nor the
 * API answers: the script reaches no session, and finds no sign-in page that it could open and read.
 */
import { clientSettings, defineHost } from "../../core/pages.ts";

const HOST = "chat.localhost";

clientSettings.supportChatUrl = ({ headers }) => {
  const port = (headers.host ?? "").split(":")[1];
  return `http://${HOST}${port ? `:${port}` : ""}/`;
};

const policy = [
  "default-src https: data: blob: 'unsafe-inline' 'unsafe-eval'",
  // The chat's own server, and not this one.
  "connect-src https: wss:",
  "frame-ancestors http://localhost:* http://127.0.0.1:* http://*.localhost:*",
].join("; ");

const body = `<!doctype html>
<html lang="pt-BR">
<head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>Suporte</title></head>
<body>
<script>
  addEventListener("message", function start({ source, data }) {
    if (source !== parent || typeof data?.supportChat !== "string") return;
    removeEventListener("message", start);
    const code = data.supportChat;
    // What services hand out is markup with a script in it, or the bare script.
    const markup = /<\\w/.test(code) ? code : "<script>" + code + "<\\/script>";
    document.body.append(document.createRange().createContextualFragment(markup));
  });
  parent.postMessage({ supportChatReady: true }, "*");
</script>
</body>
</html>`;

defineHost(HOST, { type: "text/html", body, policy });
