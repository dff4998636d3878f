import { serverUrl } from "@/core/services/http";

/** The company's own files are named without the server's address. */
export const shownAddress = (url = ""): string => (url.startsWith("/api/") ? serverUrl(url) : url);
