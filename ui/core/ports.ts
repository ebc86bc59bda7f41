import { type AidsPort, aidsDefaults } from './aids-port.ts'
import { type ReviewPort, reviewDefaults } from './review-port.ts'
import { type ShellPort, shellDefaults } from './shell-port.ts'

interface Ports {
  shell: ShellPort
  review: ReviewPort
  aids: AidsPort
}

/** How rooms that may not import each other call each other. Until a room fills its port, its members do nothing. */
export const ports: Ports = { shell: { ...shellDefaults }, review: { ...reviewDefaults }, aids: { ...aidsDefaults } }

/** Puts members of a room's port in place. The room's start function calls it, also bit by bit. */
export function fill<Room extends keyof Ports>(room: Room, members: Partial<Ports[Room]>): void {
  Object.assign(ports[room], members)
}
