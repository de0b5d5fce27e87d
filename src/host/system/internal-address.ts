// Which addresses belong to this computer or to the network around it, where routers, printers and other programs answer
// whoever asks from inside.

import { BlockList, isIPv6 } from 'node:net';
import { networkInterfaces } from 'node:os';

type Networks = readonly [network: string, bits: number][];

const INTERNAL: Networks = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
];
/** A family's computers reach each other so from afar; and what no single computer on the internet has. */
const NOT_PUBLIC: Networks = [
  ['100.64.0.0', 10],
  ['224.0.0.0', 3],
];
/** The ways in which an IPv6 address can end in an IPv4 one. */
const CARRIERS = ['::', '::ffff:', '::ffff:0:', '64:ff9b::'];

const internal = new BlockList();
internal.addSubnet('fc00::', 7, 'ipv6');
internal.addSubnet('fe80::', 10, 'ipv6');
addAll(internal, INTERNAL);

const notPublic = new BlockList();
notPublic.addSubnet('fec0::', 10, 'ipv6');
notPublic.addSubnet('ff00::', 8, 'ipv6');
addAll(notPublic, NOT_PUBLIC);

export function isInternalAddress(address: string): boolean {
  return isIn(internal, address);
}

/** Stricter: nor is it any other address that the network around this computer uses, however public it looks. */
export function isPublicAddress(address: string): boolean {
  return !isIn(internal, address) && !isIn(notPublic, address) && !isIn(around(), address);
}

function isIn(list: BlockList, address: string): boolean {
  // The name of a network card may follow.
  const [bare] = address.split('%');
  return list.check(bare!, isIPv6(bare!) ? 'ipv6' : 'ipv4');
}

function addAll(list: BlockList, networks: Networks): void {
  for (const [network, bits] of networks) {
    list.addSubnet(network, bits);
    for (const carrier of CARRIERS) list.addSubnet(carrier + network, 96 + bits, 'ipv6');
    // A 6to4 address holds it behind its first two bytes.
    const hex = Buffer.from(network.split('.').map(Number)).toString('hex');
    list.addSubnet(`2002:${hex.slice(0, 4)}:${hex.slice(4)}::`, 16 + bits, 'ipv6');
  }
}

/** Printers and routers have IPv6 addresses like anybody on the internet. */
function around(): BlockList {
  const list = new BlockList();
  for (const { address, cidr, family } of Object.values(networkInterfaces()).flatMap((card) => card ?? [])) {
    const [type, widest, whole] =
      family === 'IPv6' ? (['ipv6', 48, 128] as const) : (['ipv4', 16, 32] as const);
    // Some cards claim the whole internet for themselves.
    list.addSubnet(address, Math.max(Number(cidr?.split('/')[1] ?? whole), widest), type);
  }
  return list;
}
