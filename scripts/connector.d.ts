/** The running stand-in, the folder into which it prints, and the call that ends it. */
export function startConnector(options: { port?: number; folder: string }): Promise<{
  address: string;
  prints: string;
  close: () => Promise<void>;
}>;
