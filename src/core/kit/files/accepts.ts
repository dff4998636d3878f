import { formatBytes } from "@/core/format/text";

/** Whether a file is of the kinds in `accept` (".csv", "image/*", "text/xml"), as a file dialog reads them. */
export function isAccepted({ name, type }: Pick<File, "name" | "type">, accept?: string): boolean {
  const kinds = (accept ?? "")
    .toLowerCase()
    .split(",")
    .map((kind) => kind.trim())
    .filter(Boolean);
  return (
    kinds.length === 0 ||
    kinds.some((kind) => {
      if (kind.startsWith(".")) return name.toLowerCase().endsWith(kind);
      return kind.endsWith("/*") ? type.startsWith(kind.slice(0, -1)) : type === kind;
    })
  );
}

/** Why a file cannot be accepted, as a message; nothing if it can. `maxSize` is in kilobytes. */
export function refusal(
  file: Pick<File, "name" | "type" | "size">,
  accept?: string,
  maxSize?: number,
): string | undefined {
  if (!isAccepted(file, accept)) return `“${file.name}” não é do tipo esperado (${accept}).`;
  if (maxSize && file.size > maxSize * 1024) {
    return `“${file.name}” tem ${formatBytes(file.size)}; o limite é ${formatBytes(maxSize * 1024)}.`;
  }
  return undefined;
}
