/**
 * The page in which a reseller's chat script runs. It is framed by the client under the machine's other name: for the
 * browser that is another origin, so the script reaches neither the session nor the data of the company.
 */
import { clientSettings, definePage } from "../../core/pages.ts";

const PATH = "/chat-de-suporte";
const otherName: Record<string, string> = { localhost: "127.0.0.1", "127.0.0.1": "localhost" };

clientSettings.supportChatUrl = ({ headers }) => {
  const [name, port] = (headers.host ?? "").split(":");
  return otherName[name] ? `http://${otherName[name]}:${port ?? 80}${PATH}` : "";
};

const policy = [
  "default-src https: data: blob: 'unsafe-inline' 'unsafe-eval'",
  // The chat's own server, and not this one.
  "connect-src https: wss:",
  "frame-ancestors http://localhost:* http://127.0.0.1:*",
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

definePage(PATH, () => ({ type: "text/html", body, policy }));
