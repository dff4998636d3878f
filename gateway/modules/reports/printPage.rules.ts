/** Page for printing documents that contain scripts. It has a host name of its own, without client and API, so that the scripts can reach nothing. */
import { clientSettings, defineHost, hostAddress } from "../../core/pages.ts";

const HOST = "impressao.localhost";

clientSettings.printPageUrl = hostAddress(HOST);

const policy = [
  "default-src data: blob: 'unsafe-inline'",
  "script-src 'unsafe-inline'",
  "img-src * data: blob:",
  "style-src * 'unsafe-inline'",
  "font-src * data:",
  "connect-src 'none'",
  "frame-ancestors http://localhost:* http://127.0.0.1:* http://*.localhost:*",
  // Sandbox it even if it is opened directly.
  "sandbox allow-scripts allow-modals",
].join("; ");

const body = `<!doctype html><meta charset="utf-8"><title>Impressão</title>
<script>
  addEventListener("message", function take({ source, data }) {
    if (source !== parent || typeof data?.document !== "string") return;
    removeEventListener("message", take);
    document.open();
    document.write(data.document);
    document.close();
  });
  parent.postMessage("orbiva:print:ready", "*");
</script>`;

defineHost(HOST, { type: "text/html", body, policy });
