interface ZipEntry {
  /** 0 for what stands there as it is, 8 for what is deflated. */
  readonly method: 0 | 8;
  readonly content: Buffer;
  /** Of the file. */
  readonly size: number;
  readonly comment?: string;
}

/** An archive with one file. */
export function packZip(path: string, { method, content, size, comment = "" }: ZipEntry): Buffer {
  const name = Buffer.from(path);
  const local = Buffer.alloc(30);
  local.writeUInt32LE(0x04034b50);
  local.writeUInt16LE(name.length, 26);
  const entry = Buffer.alloc(46);
  entry.writeUInt32LE(0x02014b50);
  entry.writeUInt16LE(method, 10);
  entry.writeUInt32LE(content.length, 20);
  entry.writeUInt32LE(size, 24);
  entry.writeUInt16LE(name.length, 28);
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50);
  end.writeUInt16LE(1, 10);
  end.writeUInt32LE(local.length + name.length + content.length, 16);
  return Buffer.concat([local, name, content, entry, name, end, Buffer.from(comment)]);
}
