/** The file as a data address: "data:image/png;base64,…". */
export function toBase64(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error ?? new Error("O arquivo não pôde ser lido."));
    reader.readAsDataURL(file);
  });
}

/** The file's content in base64, without the prefix of a data address. */
export async function getBase64(file: Blob): Promise<string> {
  const address = await toBase64(file);
  return address.slice(address.indexOf(",") + 1);
}
