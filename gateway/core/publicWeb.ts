/** Calls addresses that users have typed: only public sites, never this server's own network (SSRF). */
import { lookup } from "node:dns";
import { request } from "node:https";
import { BlockList, isIP, isIPv6, type LookupFunction } from "node:net";

const inside = new BlockList();
for (const [net, bits] of [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.0.0.0", 24],
  ["192.168.0.0", 16],
  ["198.18.0.0", 15],
  ["224.0.0.0", 3],
] as const)
  inside.addSubnet(net, bits, "ipv4");
for (const [net, bits] of [
  ["::", 127],
  ["64:ff9b::", 96],
  ["fc00::", 7],
  ["fe80::", 10],
  ["ff00::", 8],
] as const)
  inside.addSubnet(net, bits, "ipv6");

export const isInside = (address: string): boolean => inside.check(address, isIPv6(address) ? "ipv6" : "ipv4");

/** Checks the IP address to which the connection really goes, since a name may resolve to another one a moment later. */
const publicLookup: LookupFunction = (hostname, options, done) =>
  lookup(hostname, { ...options, all: true }, (error, addresses = []) => {
    if (error) return done(error, "");
    if (!addresses.length || addresses.some(({ address }) => isInside(address))) {
      return done(new Error(`${hostname} leads into a private network`), "");
    }
    if (options.all) done(null, addresses);
    else done(null, addresses[0].address, addresses[0].family);
  });

/** Limits for the time of a call and the size of its answer; the rest is cut off. */
interface Bounds {
  seconds?: number;
  characters?: number;
}

interface Answer {
  status: number;
  text: string;
}

const call = (
  url: URL,
  headers: Record<string, string>,
  body: Uint8Array,
  { seconds = 10, characters = 2000 }: Bounds,
): Promise<Answer> =>
  new Promise((resolve, reject) => {
    // An IP address needs no look-up, so check it here.
    const host = url.hostname.replace(/^\[|\]$/g, "");
    if (isIP(host) && isInside(host)) throw new Error(`${host} is in a private network`);
    const sent = request(url, { method: "POST", headers, lookup: publicLookup, timeout: seconds * 1000 }, (answer) => {
      let text = "";
      answer.setEncoding("utf8").on("data", (part: string) => (text = (text + part).slice(0, characters)));
      answer.on("end", () => resolve({ status: answer.statusCode ?? 0, text })).on("error", reject);
    });
    sent.on("timeout", () => sent.destroy(new Error(`no answer in ${seconds} s`))).on("error", reject);
    sent.end(body);
  });

export const publicWeb = {
  /**
   * All failures get the same message: the reasons would reveal machines and ports in this server's network. They are
   * written to the log.
   */
  async post(url: string, headers: Record<string, string>, body: Uint8Array, bounds: Bounds = {}): Promise<Answer> {
    try {
      return await call(new URL(url), headers, body, bounds);
    } catch (error) {
      console.warn(`A call to ${URL.parse(url)?.origin ?? "no address"} failed: ${(error as Error).message}`);
      throw new Error("O endereço não respondeu. Confira-o e tente de novo.");
    }
  },
};
