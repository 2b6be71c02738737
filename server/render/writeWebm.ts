/** Sound as Opus packets of equal length, which repeat. */
export interface OpusTrack {
  /** The codec's own header. */
  head: Buffer;
  /**
   * At least one, since the blocks take them by remainder of their number.
   */
  packets: Buffer[];
  /**
   * Must be above 0: it is the step by which `listBlocks` reaches the end of the film.
   */
  packetMilliseconds: number;
}

export interface Film {
  /** VP8 key frames, so that a player can start at any of them. */
  frames: Buffer[];
  /**
   * A frame carries no time of its own; this rate and its place in the list give it.
   */
  framesPerSecond: number;
  width: number;
  height: number;
  sound?: OpusTrack;
}

/** The element ids of the container, in the order of their use. */
const id = {
  header: 0x1a45dfa3,
  version: 0x4286,
  readVersion: 0x42f7,
  maxIdLength: 0x42f2,
  maxSizeLength: 0x42f3,
  docType: 0x4282,
  docTypeVersion: 0x4287,
  docTypeReadVersion: 0x4285,
  segment: 0x18538067,
  info: 0x1549a966,
  timestampScale: 0x2ad7b1,
  duration: 0x4489,
  muxingApp: 0x4d80,
  writingApp: 0x5741,
  tracks: 0x1654ae6b,
  track: 0xae,
  trackNumber: 0xd7,
  trackUid: 0x73c5,
  lacing: 0x9c,
  trackType: 0x83,
  codecId: 0x86,
  codecPrivate: 0x63a2,
  codecDelay: 0x56aa,
  seekPreRoll: 0x56bb,
  frameDuration: 0x23e383,
  video: 0xe0,
  pixelWidth: 0xb0,
  pixelHeight: 0xba,
  audio: 0xe1,
  samplingFrequency: 0xb5,
  channels: 0x9f,
  cues: 0x1c53bb6b,
  cuePoint: 0xbb,
  cueTime: 0xb3,
  cueTrackPositions: 0xb7,
  cueTrack: 0xf7,
  cueClusterPosition: 0xf1,
  cluster: 0x1f43b675,
  timestamp: 0xe7,
  simpleBlock: 0xa3,
};

/**
 * Text is written as UTF-8 and a number as a whole one in its shortest form. Fractions and values
 * of fixed length must come as a Buffer from `float` or `long`.
 */
type Content = Buffer | string | number;

/** A whole number in as few bytes as it needs. */
function whole(value: number): Buffer {
  // Hex digits are read in pairs, so an odd count gets a leading zero: 300 is 12c and becomes the
  // bytes 01 2c. Element ids go through here as well, since they already contain their length
  // marker.
  const digits = value.toString(16);
  return Buffer.from(digits.length % 2 ? `0${digits}` : digits, 'hex');
}

function float(value: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeDoubleBE(value);
  return bytes;
}

/**
 * Always eight bytes whatever the value, which both the sizes and the positions in the index rely
 * on. Takes whole numbers only; BigInt throws on a fraction.
 */
function long(value: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64BE(BigInt(value));
  return bytes;
}

/**
 * An id, the size of the contents and the contents, which may be elements themselves. A body of
 * 300 bytes gets the size 01 00 00 00 00 00 01 2c.
 */
function element(elementId: number, ...contents: Content[]): Buffer {
  const body = Buffer.concat(
    contents.map((content) =>
      typeof content === 'string' ? Buffer.from(content) : typeof content === 'number' ? whole(content) : content,
    ),
  );
  const size = long(body.length);
  size[0] = 0x01; // marks a size of eight bytes
  return Buffer.concat([whole(elementId), size, body]);
}

/**
 * The numbers 1 for the picture and 2 for the sound must match the tracks that `listBlocks` gives
 * its blocks. Durations here are in nanoseconds: 25 frames per second make 40,000,000 each.
 */
function describeTracks({ framesPerSecond, width, height, sound }: Film): Buffer {
  const picture = element(
    id.track,
    element(id.trackNumber, 1),
    element(id.trackUid, 1),
    element(id.lacing, 0),
    element(id.trackType, 1),
    element(id.codecId, 'V_VP8'),
    element(id.frameDuration, Math.round(1e9 / framesPerSecond)),
    element(id.video, element(id.pixelWidth, width), element(id.pixelHeight, height)),
  );
  if (!sound) return element(id.tracks, picture);
  // The delay of 6.5 ms and the pre-roll of 80 ms let the decoder settle at the start and after a
  // seek. Byte 9 of the Opus header is its number of channels.
  const track = element(
    id.track,
    element(id.trackNumber, 2),
    element(id.trackUid, 2),
    element(id.lacing, 0),
    element(id.trackType, 2),
    element(id.codecId, 'A_OPUS'),
    element(id.codecDelay, 6_500_000),
    element(id.seekPreRoll, 80_000_000),
    element(id.codecPrivate, sound.head),
    element(id.audio, element(id.samplingFrequency, float(48_000)), element(id.channels, sound.head[9]!)),
  );
  return element(id.tracks, picture, track);
}

interface Block {
  track: number;
  /**
   * Counted from the start of the film, not of the cluster.
   */
  milliseconds: number;
  data: Buffer;
}

/** All frames and packets in the order in which they play. */
function listBlocks({ frames, framesPerSecond, sound }: Film, duration: number): Block[] {
  const blocks: Block[] = frames.map((data, index) => ({
    track: 1,
    milliseconds: Math.round((index * 1000) / framesPerSecond),
    data,
  }));
  if (sound) {
    const { packets, packetMilliseconds } = sound;
    // Starts the packets over until the film ends: 1000 ms with packets of 20 ms take 50 blocks,
    // whether there are 50 packets or 5.
    for (let index = 0; index * packetMilliseconds < duration; index++) {
      blocks.push({ track: 2, milliseconds: index * packetMilliseconds, data: packets[index % packets.length]! });
    }
  }
  // At the same moment the picture goes before the sound.
  return blocks.toSorted((a, b) => a.milliseconds - b.milliseconds || a.track - b.track);
}

/** One cluster holds one second. */
function writeCluster(second: number, blocks: Block[]): Buffer {
  const written = blocks.map(({ track, milliseconds, data }) => {
    // Four bytes before the data: the track with its marker bit, the time in two bytes and the
    // flags.
    const head = Buffer.alloc(4);
    head[0] = 0x80 | track;
    // Relative to the cluster's own timestamp. These are 16 signed bits, enough for the 0 to 999
    // that one second needs but not for a whole film.
    head.writeInt16BE(milliseconds - second * 1000, 1);
    head[3] = 0x80; // a key frame
    return element(id.simpleBlock, head, data);
  });
  return element(id.cluster, element(id.timestamp, second * 1000), ...written);
}

/** A WebM file that plays and seeks. */
export function writeWebm(film: Film): Buffer {
  const header = element(
    id.header,
    element(id.version, 1),
    element(id.readVersion, 1),
    element(id.maxIdLength, 4),
    element(id.maxSizeLength, 8),
    element(id.docType, 'webm'),
    element(id.docTypeVersion, 2),
    element(id.docTypeReadVersion, 2),
  );
  // In milliseconds: 62 frames at 25 per second last 2480, which makes three clusters, the last
  // one shorter.
  const duration = (film.frames.length * 1000) / film.framesPerSecond;
  // The scale of 1,000,000 nanoseconds makes one millisecond the unit of the duration and of all
  // timestamps in clusters and index.
  const info = element(
    id.info,
    element(id.timestampScale, 1_000_000),
    element(id.duration, float(duration)),
    element(id.muxingApp, 'tovira'),
    element(id.writingApp, 'tovira'),
  );
  const tracks = describeTracks(film);
  const blocks = listBlocks(film, duration);
  const clusters = Array.from({ length: Math.ceil(duration / 1000) }, (_, second) =>
    writeCluster(
      second,
      blocks.filter(({ milliseconds }) => Math.floor(milliseconds / 1000) === second),
    ),
  );

  // The index stands before the clusters and tells where each begins. Its positions have a fixed length, so that its own
  // length is known before them.
  const index = (firstCluster: number): Buffer => {
    // Counted from the first byte of the segment's contents, so the file header and the segment's
    // own id and size are not included.
    let position = firstCluster;
    const points = clusters.map((cluster, second) => {
      const place = element(
        id.cueTrackPositions,
        element(id.cueTrack, 1),
        element(id.cueClusterPosition, long(position)),
      );
      position += cluster.length;
      return element(id.cuePoint, element(id.cueTime, second * 1000), place);
    });
    return element(id.cues, ...points);
  };
  // The index is built twice: first with 0 only to measure it, then with the true start of the
  // first cluster, which lies behind info, tracks and the index itself. The order in the segment
  // below must stay the same as in this sum.
  const cues = index(info.length + tracks.length + index(0).length);
  return Buffer.concat([header, element(id.segment, info, tracks, cues, ...clusters)]);
}
