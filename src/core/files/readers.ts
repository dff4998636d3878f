/** Words of files from outside; the readers load when somebody needs them. */

/** A title counts as a heading; pictures, which would travel inside the markup, are left out. */
export async function wordHtml(file: Blob): Promise<string> {
  const { default: mammoth } = await import("mammoth");
  const { value } = await mammoth.convertToHtml(
    { arrayBuffer: await file.arrayBuffer() },
    { styleMap: ["p[style-name='Title'] => h1:fresh", "u => u"] },
  );
  return value.replace(/<img\b[^<>]*>/g, "");
}

/** The text of a PDF, line by line, with a blank line between pages; a scanned one has none. Pages after `most` characters stay unread. */
export async function pdfText(file: Blob, most = Infinity, between = "\n\n"): Promise<string> {
  const [{ getDocument, GlobalWorkerOptions }, { default: worker }] = await Promise.all([
    import("pdfjs-dist"),
    import("pdfjs-dist/build/pdf.worker.min.mjs?url"),
  ]);
  GlobalWorkerOptions.workerSrc = worker;
  const task = getDocument({ data: new Uint8Array(await file.arrayBuffer()) });
  try {
    const document = await task.promise;
    const pages: string[] = [];
    let read = 0;
    for (let number = 1; number <= document.numPages && read <= most; number++) {
      const { items } = await (await document.getPage(number)).getTextContent();
      const page = items
        .map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : ""))
        .join("")
        .trim();
      read += page.length;
      pages.push(page);
    }
    return pages.join(between);
  } finally {
    await task.destroy();
  }
}
