/**
 * Page for the chat script of a reseller. It has a host name of its own, without client and API, so that the script can reach no session and no
 * sign-in page.
 */
import { clientSettings, defineHost, hostAddress } from "../../core/pages.ts";

const HOST = "chat.localhost";

clientSettings.supportChatUrl = hostAddress(HOST);

const policy = [
  "default-src https: data: blob: 'unsafe-inline' 'unsafe-eval'",
  // Allows connections to the chat's own server, not to this one.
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
    // Services provide either HTML with a script, or the bare script.
    const markup = /<\\w/.test(code) ? code : "<script>" + code + "<\\/script>";
    document.body.append(document.createRange().createContextualFragment(markup));
  });
  parent.postMessage({ supportChatReady: true }, "*");
</script>
</body>
</html>`;

defineHost(HOST, { type: "text/html", body, policy });
