/** Reads a file that becomes a legal text. Only its words travel to the server. */
import { pdfText, wordHtml } from "@/core/files/readers";
import { decodeText } from "@/core/format/encoding";

const MOST = 20 * 1024 * 1024;
const LEAST_TEXT = 40;

const textOf = async (file: File) => decodeText(new Uint8Array(await file.arrayBuffer()));

export async function readImportFile(file: File): Promise<{ content: string; html: boolean }> {
  if (file.size > MOST) throw new Error("O arquivo passa de 20 MB.");
  const name = file.name.toLowerCase();
  if (name.endsWith(".docx")) return { content: await wordHtml(file), html: true };
  if (name.endsWith(".pdf") || file.type === "application/pdf") {
    const content = await pdfText(file, Infinity, "\n");
    if (content.replace(/\s/g, "").length < LEAST_TEXT)
      throw new Error("O PDF não tem texto (parece digitalizado). Envie o Word ou um PDF gerado pelo editor de texto.");
    return { content, html: false };
  }
  if (/\.html?$/.test(name)) return { content: await textOf(file), html: true };
  if (name.endsWith(".txt")) return { content: await textOf(file), html: false };
  if (name.endsWith(".doc"))
    throw new Error("O formato .doc antigo não é lido. Salve como .docx no Word e importe de novo.");
  throw new Error("Envie um arquivo do Word (.docx), PDF, HTML ou texto (.txt).");
}
