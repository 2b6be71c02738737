/*
 * Calls a Tencent Cloud action with a signed POST and unwraps the answer. The body is turned into
 * text once, its hash goes into the signature, and the same text is sent. The signature and the
 * headers must agree on host, action, content type and timestamp, or the service refuses the call.
 */
import { createHash, createHmac } from 'node:crypto';
import { fetchAnswer, findText, readValue } from './providerAnswers.ts';

export interface TencentCredential {
  secretId: string;
  secretKey: string;
}

export interface TencentCall {
  service: 'hunyuan' | 'vod';
  address: string;
  action: string;
  body: object;
  credential: TencentCredential;
  now: number;
  signal: AbortSignal;
}

const versions = {
  hunyuan: { 'X-TC-Version': '2023-09-01', 'X-TC-Region': 'ap-guangzhou' },
  vod: { 'X-TC-Version': '2018-07-17' },
};

export function splitTencentCredential(apiKey: string): TencentCredential {
  // Both parts must be there: "id:" or a key without a colon ends in the error below.
  const [secretId, secretKey] = apiKey.split(':');
  if (!secretId || !secretKey) {
    throw new Error('Tencent Hunyuan requires credentials in SecretId:SecretKey format.');
  }
  return { secretId, secretKey };
}

/** Gives the `Response` of the answer. */
export async function fetchTencentCloud(call: TencentCall): Promise<unknown> {
  const { service, address, action, credential, signal } = call;
  const { host } = new URL(address);
  const body = JSON.stringify(call.body);
  // The scheme counts whole seconds, `now` milliseconds: 1700000000999 becomes 1700000000.
  const timestamp = Math.floor(call.now / 1000);
  const answer = await fetchAnswer(address, {
    method: 'POST',
    headers: {
      Authorization: signTencentRequest({ service, host, action, body, timestamp }, credential),
      'Content-Type': 'application/json',
      Host: host,
      'X-TC-Action': action,
      'X-TC-Timestamp': String(timestamp),
      ...versions[service],
    },
    body,
    signal,
  });
  const response = readValue(answer.body, 'Response');
  // An error can also arrive with a successful HTTP status, inside `Response`, so the status alone
  // doesn't decide.
  if (!answer.ok || readValue(response, 'Error')) {
    const subject = service === 'hunyuan' ? 'request' : action;
    throw new Error(findText(response, 'Error.Message') ?? `Tencent ${subject} failed with HTTP ${answer.status}`);
  }
  return response;
}

/** The `Authorization` of the scheme TC3-HMAC-SHA256. */
export function signTencentRequest(
  request: { service: string; host: string; action: string; body: string; timestamp: number },
  { secretId, secretKey }: TencentCredential,
): string {
  const { service, host, action, body, timestamp } = request;
  const signedHeaders = 'content-type;host;x-tc-action';
  // Names stand in lower case and alphabetical order, the same as in `signedHeaders`, and each
  // line ends with a newline. The content type must match the header that is sent, to the letter.
  const headers = `content-type:application/json\nhost:${host}\nx-tc-action:${action.toLowerCase()}\n`;
  const canonicalRequest = ['POST', '/', '', headers, signedHeaders, hash(body)].join('\n');

  // The day is taken in UTC from the signed timestamp, not from the local clock: 1700000000 gives
  // 2023-11-14.
  const date = new Date(timestamp * 1000).toISOString().slice(0, 10);
  const scope = `${date}/${service}/tc3_request`;
  const text = ['TC3-HMAC-SHA256', timestamp, scope, hash(canonicalRequest)].join('\n');
  // Each digest is the key for the next step: the secret signs the date, that result the service,
  // that one "tc3_request". The digests stay raw bytes; only the final signature becomes hex.
  const key = [date, service, 'tc3_request'].reduce<string | Buffer>(sign, `TC3${secretKey}`);
  const signature = sign(key, text).toString('hex');
  return `TC3-HMAC-SHA256 Credential=${secretId}/${scope}, SignedHeaders=${signedHeaders}, Signature=${signature}`;
}

const hash = (text: string): string => createHash('sha256').update(text).digest('hex');
const sign = (key: string | Buffer, text: string): Buffer => createHmac('sha256', key).update(text).digest();
