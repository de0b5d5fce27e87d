// Which addresses belong to this computer or to the network around it, where routers, printers and other programs answer
// whoever asks from inside.

import { BlockList } from 'node:net';

const INTERNAL: [network: string, bits: number][] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
];
/** The ways in which an IPv6 address can end in an IPv4 one. */
const CARRIERS = ['::', '::ffff:', '::ffff:0:', '64:ff9b::'];

const internal = new BlockList();
internal.addSubnet('fc00::', 7, 'ipv6');
internal.addSubnet('fe80::', 10, 'ipv6');
for (const [network, bits] of INTERNAL) {
  internal.addSubnet(network, bits);
  for (const carrier of CARRIERS) internal.addSubnet(carrier + network, 96 + bits, 'ipv6');
  // A 6to4 address holds it behind its first two bytes.
  const hex = Buffer.from(network.split('.').map(Number)).toString('hex');
  internal.addSubnet(`2002:${hex.slice(0, 4)}:${hex.slice(4)}::`, 16 + bits, 'ipv6');
}

export function isInternalAddress(address: string): boolean {
  // The name of a network card may follow.
  const [bare] = address.split('%');
  return internal.check(bare!, bare!.includes(':') ? 'ipv6' : 'ipv4');
}
