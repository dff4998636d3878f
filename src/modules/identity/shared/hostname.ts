/** Read by the gateway too. */

const LABEL = /^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/;

/** The host name in what somebody typed or pasted ("https://Loja.com.br/"), or nothing when there is none. */
export function hostnameIn(text = ""): string | undefined {
  const typed = text.trim();
  // Letters with accents become those that the DNS knows.
  const hostname = URL.parse(typed.includes("://") ? typed : `https://${typed}`)?.hostname.replace(/\.$/, "") ?? "";
  const labels = hostname.split(".");
  const isName =
    labels.length > 1 &&
    hostname.length <= 253 &&
    labels.every((label) => LABEL.test(label)) &&
    /^[a-z]/.test(labels.at(-1)!);
  return isName ? hostname : undefined;
}
