import { startPage } from './shell/start-up.ts'

startPage()
