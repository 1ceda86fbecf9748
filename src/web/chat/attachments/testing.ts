/** Node has none; only this much of it is used. */
export class FileReaderOfNode {
  result = "";
  onload = () => {};
  async readAsDataURL(file: Blob): Promise<void> {
    const bytes = Array.from(new Uint8Array(await file.arrayBuffer()), (byte) =>
      String.fromCharCode(byte),
    ).join("");
    this.result = `data:;base64,${btoa(bytes)}`;
    this.onload();
  }
}
