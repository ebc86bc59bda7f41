import { type AidsPort, aidsDefaults } from './aids-port.ts'
import { type ReviewPort, reviewDefaults } from './review-port.ts'
import { type ShellPort, shellDefaults } from './shell-port.ts'

interface Ports {
  shell: ShellPort
  review: ReviewPort
  aids: AidsPort
}

const defaults: Ports = { shell: shellDefaults, review: reviewDefaults, aids: aidsDefaults }

/** How rooms that may not import each other call each other. Until a room fills its port, its members do nothing. */
export const ports: Ports = { shell: { ...shellDefaults }, review: { ...reviewDefaults }, aids: { ...aidsDefaults } }

/** Puts members of a room's port in place. The room's start function calls it, also bit by bit. */
export function fill<Room extends keyof Ports>(room: Room, members: Partial<Ports[Room]>): void {
  Object.assign(ports[room], members)
}

/** The room has put this member in place. Controls that lead to it are shown only then. */
export function offers<Room extends keyof Ports>(room: Room, member: keyof Ports[Room]): boolean {
  return ports[room][member] !== defaults[room][member]
}
