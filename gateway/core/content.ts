/** An answer that is a file's content instead of JSON. */
import type { ServerResponse } from "node:http";

// Types that a browser can show without running scripts in them.
const shown = new Set([
  "image/jpeg",
  "image/png",
  "image/webp",
  "image/gif",
  "application/pdf",
  "video/mp4",
  "video/webm",
  "audio/webm",
  "audio/ogg",
  "audio/mpeg",
  "audio/mp4",
  "audio/aac",
  "audio/wav",
]);

export class Content {
  readonly bytes: Uint8Array;
  readonly type: string;
  readonly name: string;
  /** Tells the browser not to cache the file. */
  readonly isPrivate: boolean;

  constructor(bytes: Uint8Array, type: string, name: string, isPrivate = false) {
    this.bytes = bytes;
    this.type = type;
    this.name = name;
    this.isPrivate = isPrivate;
  }
}

/** Sends a stored file. Only pictures and other safe types are shown; all others are downloaded, so that no script runs here. */
export function sendContent(response: ServerResponse, { bytes, type, name, isPrivate }: Content): void {
  const isShown = shown.has(type);
  response.writeHead(200, {
    "Content-Type": isShown ? type : "application/octet-stream",
    "Content-Length": bytes.length,
    "Content-Disposition": `${isShown ? "inline" : "attachment"}; filename*=UTF-8''${encodeURIComponent(name)}`,
    "Content-Security-Policy": "default-src 'none'; sandbox",
    "Cache-Control": isPrivate ? "no-store" : "private, max-age=31536000, immutable",
  });
  response.end(bytes);
}

/** An answer as a stream of server-sent events, for programs that follow a piece of work by HTTP. */
export class EventStream {
  /** Subscribes a listener to past and future events; returns the function that ends the subscription. */
  readonly follow: (send: (event: string, data: object) => void, end: () => void) => () => void;

  constructor(follow: EventStream["follow"]) {
    this.follow = follow;
  }
}

export function sendEvents(response: ServerResponse, { follow }: EventStream): void {
  response.writeHead(200, { "Content-Type": "text/event-stream", "Cache-Control": "no-store" });
  const stop = follow(
    (event, data) => void response.write(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`),
    () => void response.end(),
  );
  response.on("close", stop);
}
